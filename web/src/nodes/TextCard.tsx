import { useEffect, useRef, useState } from 'react'
import { changeNode } from '../canvas/commands/cards'
import { useEditor } from '../canvas/editor'
import { portValue } from '../model/flow/values'
import { withData } from '../model/nodes/node-data'
import { cutText } from '../model/text'
import { useGraph } from '../store/use-session'
import { isComposing } from '../ui/keys'
import type { CardProps } from './card'
import './sheet.css'

const maxLength = 7000

/** A sheet of text; a double click writes on it. */
export function TextCard({ node, isEditable }: CardProps) {
  const editor = useEditor()
  const { session } = editor
  const shown = useGraph(session, graph => portValue(graph, node.id, 'output').text ?? '')
  const [draft, setDraft] = useState<string | null>(null)

  const field = useRef<HTMLTextAreaElement>(null)
  const isWriting = draft !== null
  useEffect(() => {
    if (!isWriting) return
    // Before the page is asked whether anything is unsaved.
    const store = () => field.current?.blur()
    window.addEventListener('beforeunload', store, true)
    return () => window.removeEventListener('beforeunload', store, true)
  }, [isWriting])

  const edit = () => {
    if (isEditable) setDraft(shown)
  }
  const leave = (text: string) => {
    setDraft(null)
    if (text === shown) return
    changeNode(editor, node.id, item => withData(item, { followInput: false }, { prompt: text }))
  }

  if (draft === null) {
    return (
      <div
        className="text-sheet"
        tabIndex={isEditable ? 0 : undefined}
        title={isEditable ? '双击输入文本' : undefined}
        onDoubleClick={event => {
          event.stopPropagation()
          edit()
        }}
        onKeyDown={event => {
          if (event.key !== 'Enter' || event.target !== event.currentTarget) return
          event.preventDefault()
          edit()
        }}
      >
        {shown || <span className="muted">等待文本输入</span>}
      </div>
    )
  }
  return (
    <textarea
      ref={field}
      className="text-sheet"
      aria-label="文本"
      // biome-ignore lint/a11y/noAutofocus: it replaces the text that was double-clicked
      autoFocus
      value={draft}
      onChange={event => setDraft(cutText(event.target.value, maxLength))}
      onBlur={() => leave(draft)}
      onKeyDown={event => {
        event.stopPropagation()
        if (isComposing(event)) return
        if (event.key === 'Escape') setDraft(null)
        if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) leave(draft)
      }}
    />
  )
}
