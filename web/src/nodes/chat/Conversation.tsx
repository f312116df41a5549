import { useLayoutEffect, useRef } from 'react'
import type { ChatMessage } from '../../model/types'
import { Reply } from '../../ui/Reply'

interface Props {
  messages: readonly ChatMessage[]
  isWaiting: boolean
}

export function Conversation({ messages, isWaiting }: Props) {
  const list = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever comes last is to be seen
  useLayoutEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight })
  }, [messages.length, isWaiting])
  return (
    <div ref={list} className="chat-talk" role="log" aria-label="对话记录" data-scrolls="">
      {messages.map(({ id, role, content }) => (
        <div key={id} className={role === 'user' ? 'is-user' : undefined} data-control="">
          <p className="ticket-label">{role === 'user' ? '你' : 'AI'}</p>
          {role === 'user' ? <p>{content}</p> : <Reply>{content}</Reply>}
        </div>
      ))}
      {isWaiting && <p className="muted">正在思考…</p>}
      {messages.length === 0 && !isWaiting && <p className="muted">还没有对话</p>}
    </div>
  )
}
