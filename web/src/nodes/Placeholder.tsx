import { pickAndImport } from '../canvas/commands/import'
import { useEditor } from '../canvas/editor'
import { cutText } from '../model/text'
import type { DataflowNode } from '../model/types'
import { useSession } from '../store/use-session'
import { RegisterMark } from '../ui/RegisterMark'
import './print.css'

/** How much of a sound's words is shown while the sound is missing. */
const excerpt = 100

interface Props {
  node: DataflowNode
  isEditable: boolean
  children: string
}

/** An empty sheet that asks for its file, or says that a node before it is making one. */
export function Placeholder({ node, isEditable, children }: Props) {
  const editor = useEditor()
  const isAwaited = useSession(
    editor.session,
    ({ runs, graph }) =>
      runs.size > 0 &&
      graph.links.some(({ from, to }) => to.nodeId === node.id && runs.has(from.nodeId)),
  )
  const words = (
    <>
      <RegisterMark />
      <span>
        {isAwaited ? '生成中' : node.transcript ? cutText(node.transcript, excerpt) : children}
      </span>
    </>
  )
  if (!isEditable || isAwaited) return <div className="placeholder">{words}</div>
  return (
    <div
      className="placeholder"
      role="button"
      tabIndex={0}
      title="双击选择文件"
      onDoubleClick={event => {
        event.stopPropagation()
        pickAndImport(editor, { nodeId: node.id })
      }}
      onKeyDown={event => {
        if (event.key !== 'Enter') return
        event.preventDefault()
        pickAndImport(editor, { nodeId: node.id })
      }}
    >
      {words}
    </div>
  )
}
