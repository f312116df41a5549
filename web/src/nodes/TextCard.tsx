import { useState } from 'react'
import { changeNode } from '../canvas/commands/cards'
import { useEditor } from '../canvas/editor'
import { portValue } from '../model/flow/values'
import { withData } from '../model/nodes/node-data'
import type { DataflowNode } from '../model/types'
import { useGraph } from '../store/use-session'
import { isComposing } from '../ui/keys'
import { useDraft } from '../ui/use-draft'
import { CardActions } from './CardActions'
import type { CardProps } from './card'
import { keptText } from './kept-text'
import { ShareButton } from './ShareButton'
import './sheet.css'

/** A sheet of text; a double click writes on it. */
export function TextCard({ node, isEditable, hasActions }: CardProps) {
  const editor = useEditor()
  const { session } = editor
  const shown = useGraph(session, graph => portValue(graph, node.id, 'output').text ?? '')
  /** The card as it was before somebody wrote on it; null while nobody does. */
  const [before, setBefore] = useState<{ node: DataflowNode; shown: string } | null>(null)
  const { text, setText, leave, discard } = useDraft(shown, (written, typing) => {
    // A card that showed the text of its input goes on following it.
    const old = written === before?.shown ? before.node : undefined
    const followInput = old ? old.data?.followInput : false
    const prompt = old ? old.prompt : written
    const change = (item: DataflowNode) =>
      withData(item, { followInput: followInput ?? null }, { prompt })
    changeNode(editor, node.id, change, undefined, { typing })
  })

  const edit = () => {
    if (isEditable) setBefore({ node, shown })
  }

  if (!before) {
    return (
      <>
        <div
          className="text-sheet"
          data-scrolls=""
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
        {isEditable && shown.trim() && (
          <CardActions isShown={hasActions} box={node} share={<ShareButton prompt={shown} />} />
        )}
      </>
    )
  }
  return (
    <textarea
      className="text-sheet"
      aria-label="文本"
      // biome-ignore lint/a11y/noAutofocus: it replaces the text that was double-clicked
      autoFocus
      value={text}
      onFocus={event => event.target.setSelectionRange(text.length, text.length)}
      onChange={event => setText(keptText(editor, event.target.value))}
      onBlur={() => {
        leave()
        setBefore(null)
      }}
      onKeyDown={event => {
        event.stopPropagation()
        if (isComposing(event)) return
        if (event.key === 'Escape') discard()
        else if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) leave()
        else return
        setBefore(null)
      }}
    />
  )
}
