import { ArrowDown } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { conversationOf } from '../../model/assistant/conversation'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { animate } from '../../ui/motion'
import { useAssistant } from '../state'
import './history.css'
import { Message } from './Message'
import { Progress } from './Progress'

/** How many messages are drawn at first, and how many more whenever the reader comes to the oldest of them. */
const pageLength = 30
const nearTop = 600
/** The view follows new messages while it is that close to the end. */
const nearEnd = 64
const flashTime = 0.76

const toEnd = (list: HTMLElement | null) => list?.scrollTo({ top: list.scrollHeight })

interface Props {
  /** A message to go to. */
  target?: { id: string }
  isHidden: boolean
}

/** The whole conversation. */
export function History({ target, isHidden }: Props) {
  const { editor } = useAssistant()
  const messages = useSession(editor.session, ({ graph }) => conversationOf(graph))
  const [length, setLength] = useState(pageLength)
  const [isAtEnd, setAtEnd] = useState(true)
  const list = useRef<HTMLDivElement>(null)
  /** The distance from the end, which stays when older messages come in above. */
  const fromEnd = useRef(0)
  const follows = useRef(true)
  const shown = messages.slice(-length)

  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever comes last is to be seen
  useLayoutEffect(() => {
    if (follows.current) toEnd(list.current)
  }, [messages, isHidden])
  // biome-ignore lint/correctness/useExhaustiveDependencies: older messages have come in above
  useLayoutEffect(() => {
    const { current } = list
    if (current && !follows.current) current.scrollTop = current.scrollHeight - fromEnd.current
  }, [length])
  useLayoutEffect(() => {
    // Pictures and plans grow after they have been drawn.
    const content = list.current?.firstElementChild
    if (!content) return
    const observer = new ResizeObserver(() => follows.current && toEnd(list.current))
    observer.observe(content)
    return () => observer.disconnect()
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new target moves the view, not a new message
  useEffect(() => {
    if (!target) return
    const at = messages.findIndex(({ id }) => id === target.id)
    const needed = messages.length - at + 5
    if (at < 0) return
    if (length < needed) return setLength(needed)
    const found = list.current?.querySelector(`[data-message="${CSS.escape(target.id)}"]`)
    follows.current = false
    found?.scrollIntoView({ block: 'center' })
    const lit = { background: 'var(--desktop-selected)' }
    if (found) animate(found, [lit, { background: 'transparent' }], flashTime)
  }, [target, length])

  return (
    <div
      ref={list}
      className="history"
      role="log"
      aria-label="对话记录"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keys
      tabIndex={0}
      hidden={isHidden}
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        fromEnd.current = scrollHeight - scrollTop
        follows.current = fromEnd.current - clientHeight <= nearEnd
        setAtEnd(follows.current)
        if (scrollTop < nearTop && length < messages.length) setLength(length + pageLength)
      }}
    >
      <div>
        {messages.length === 0 && <p className="muted">暂无对话记录</p>}
        {shown.map(message => (
          <Message key={message.id} message={message} />
        ))}
        <Progress />
      </div>
      {!isAtEnd && (
        <Button
          kind="outline"
          icon={ArrowDown}
          className="to-end"
          onClick={() => {
            follows.current = true
            toEnd(list.current)
          }}
        >
          回到最新
        </Button>
      )}
    </div>
  )
}
