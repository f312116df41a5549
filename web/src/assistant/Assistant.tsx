import { Minimize2, Plus, Search } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { hasOrderBelow } from '../canvas/open'
import { Button, IconButton } from '../ui/Button'
import { classes } from '../ui/classes'
import { FaultBoundary } from '../ui/FaultBoundary'
import { holdUndo } from '../ui/keys'
import { contained } from '../ui/Portal'
import './assistant.css'
import { Composer } from './composer/Composer'
import { ConversationSearch } from './history/ConversationSearch'
import { History } from './history/History'
import { Latest } from './history/Latest'
import { Questions } from './history/Questions'
import { type Assistant as AssistantOfCanvas, AssistantProvider } from './state'

/** One can still write when what was said cannot be shown. */
const fault = <p className="assistant-fault">对话无法显示，内容已保留。</p>

/** Where one tells the canvas what should happen: a bar below it, or beside it with the whole conversation. */
export function Assistant({ assistant }: { assistant: AssistantOfCanvas }) {
  const { state, editor } = assistant
  const isOpen = useStore(state, now => now.isOpen)
  const isReplaced = useStore(editor.state, ({ open }) => hasOrderBelow(open))
  const panel = useRef<HTMLElement>(null)
  usePlace(assistant, panel, isOpen)
  return (
    <AssistantProvider value={assistant}>
      <aside
        ref={panel}
        className={classes('assistant', isOpen ? 'is-open' : 'bar', isReplaced && 'is-replaced')}
        aria-label="画布助手"
        // A click into an answer takes the focus, or keys would go on to the selected cards.
        tabIndex={-1}
        data-keys="own"
        data-writes-on="here"
        {...contained}
        onKeyDown={event => {
          // A list beside the wish would take back its words, and the next Enter send the rest.
          holdUndo(event.nativeEvent)
          event.stopPropagation()
        }}
      >
        {isOpen ? (
          <Conversation assistant={assistant} />
        ) : (
          <FaultBoundary fallback={fault}>
            <Latest />
          </FaultBoundary>
        )}
        <FaultBoundary fallback={null}>
          <Questions />
        </FaultBoundary>
        <Composer />
      </aside>
    </AssistantProvider>
  )
}

function Conversation({ assistant: { state } }: { assistant: AssistantOfCanvas }) {
  const [isSearching, setSearching] = useState(false)
  /** The message to go to, and which wish to see it this is. */
  const [target, setTarget] = useState<{ id: string }>()
  return (
    <>
      <header className="assistant-head">
        <h2 className="panel-title">画布助手</h2>
        <IconButton
          icon={Search}
          label="查找对话"
          aria-pressed={isSearching}
          onClick={() => setSearching(!isSearching)}
        />
        <Button
          icon={Plus}
          title="新话题，不带入之前的对话"
          onClick={() => state.setState({ isNewTopic: true })}
        >
          新话题
        </Button>
        <IconButton
          icon={Minimize2}
          label="收起对话历史"
          onClick={() => state.setState({ isOpen: false })}
        />
      </header>
      {isSearching && (
        <ConversationSearch
          onClose={() => setSearching(false)}
          onPick={id => {
            setTarget({ id })
            setSearching(false)
          }}
        />
      )}
      <FaultBoundary fallback={fault}>
        <History target={target} isHidden={isSearching} />
      </FaultBoundary>
    </>
  )
}

/** Tells the stage what it covers, so that nothing is brought into sight below it. */
function usePlace(
  { editor }: AssistantOfCanvas,
  panel: React.RefObject<HTMLElement | null>,
  widened: boolean,
): void {
  useLayoutEffect(() => {
    const element = panel.current
    if (!element) return
    const measure = () => {
      const { offsetLeft: x, offsetTop: y, offsetWidth: width, offsetHeight: height } = element
      editor.state.setState({ panel: { x, y, width, height, widened } })
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [editor, panel, widened])
}
