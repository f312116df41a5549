import { Search } from 'lucide-react'
import { useRef, useState } from 'react'
import { conversationOf, searchConversation } from '../../model/assistant/conversation'
import { useGraph } from '../../store/use-session'
import { isComposing, moveByKey } from '../../ui/keys'
import { TextField } from '../../ui/TextField'
import { useAssistant } from '../state'
import './search.css'

interface Props {
  onPick: (messageId: string) => void
  onClose: () => void
}

/** Finds what was said; without a word it lists what the user has asked. */
export function ConversationSearch({ onPick, onClose }: Props) {
  const { editor } = useAssistant()
  const [query, setQuery] = useState('')
  const found = useGraph(editor.session, graph => searchConversation(conversationOf(graph), query))
  const box = useRef<HTMLDivElement>(null)

  const onKeyDown = (event: React.KeyboardEvent) => {
    if (isComposing(event)) return
    const results = [...(box.current?.querySelectorAll<HTMLElement>('li > button') ?? [])]
    const at = results.indexOf(document.activeElement as HTMLElement)
    const isMove = event.key === 'ArrowUp' || event.key === 'ArrowDown'
    const to = isMove ? moveByKey(event.key, at, results.length) : null
    if (event.key === 'Escape') onClose()
    else if (to !== null) results[to].focus()
    else if (event.key === 'Enter' && at < 0 && found.length > 0) onPick(found[0].id)
    else return
    event.preventDefault()
  }
  return (
    <div ref={box} className="conversation-search" onKeyDown={onKeyDown}>
      <TextField
        autoFocus
        icon={Search}
        aria-label="查找对话"
        placeholder="搜索提问和回复"
        value={query}
        onChange={event => setQuery(event.target.value)}
      />
      <ul>
        {found.map(({ id, role, before, hit, after }) => (
          <li key={id}>
            <button type="button" onClick={() => onPick(id)}>
              <small className="muted">{role === 'user' ? '你' : 'AI'}</small>
              <span>
                {before}
                {hit && <mark>{hit}</mark>}
                {after}
              </span>
            </button>
          </li>
        ))}
      </ul>
      {found.length === 0 && (
        <p className="muted">{query.trim() ? '没有匹配的对话' : '还没有提问'}</p>
      )}
    </div>
  )
}
