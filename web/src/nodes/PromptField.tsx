import { useId } from 'react'
import { changeNode } from '../canvas/commands/cards'
import { useEditor } from '../canvas/editor'
import { wiredPrompt } from '../model/flow/run-inputs'
import { CanvasLimits } from '../model/limits'
import { hasRequest } from '../model/nodes/run-state'
import { characterCount } from '../model/text'
import type { DataflowNode } from '../model/types'
import { useGraph } from '../store/use-session'
import { TextArea } from '../ui/TextField'
import { useDraft } from '../ui/use-draft'
import { keptText } from './kept-text'
import { ShareButton } from './ShareButton'
import './ticket.css'

/** What was missing was the prompt: nothing has been ordered without it. */
const withPrompt = (node: DataflowNode, prompt: string): DataflowNode => {
  const wasMissing = node.status === 'error' && !node.prompt?.trim() && !hasRequest(node)
  return { ...node, prompt, ...(wasMissing && { status: 'idle', error: undefined }) }
}

interface Props {
  node: DataflowNode
  isEditable: boolean
  placeholder: string
}

/** The words an AI node works with: those that are wired in stand in for its own. */
export function PromptField({ node, isEditable, placeholder }: Props) {
  const editor = useEditor()
  const { session } = editor
  const linked = useGraph(session, graph => wiredPrompt(graph, node))
  const { text, setText, leave } = useDraft(node.prompt ?? '', (prompt, typing) =>
    changeNode(editor, node.id, item => withPrompt(item, prompt), undefined, { typing }),
  )
  const isLinked = linked !== undefined
  const shown = linked ?? text
  const id = useId()
  return (
    <div className="ticket-prompt">
      <p className="ticket-label">
        <label htmlFor={id}>{node.kind === 'ai-tts' ? '朗读文本' : '提示词'}</label>
        {isEditable && <ShareButton prompt={shown} />}
        <span className="num">{`${characterCount(shown)}/${CanvasLimits.promptLength}`}</span>
      </p>
      <TextArea
        id={id}
        value={shown}
        readOnly={!isEditable || isLinked}
        title={isLinked ? '使用已连接的文本' : undefined}
        placeholder={isLinked ? '等待连接的文本' : placeholder}
        onChange={event => setText(keptText(editor, event.target.value))}
        onBlur={leave}
      />
    </div>
  )
}
