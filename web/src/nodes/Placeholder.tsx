import { cutText } from '../model/text'
import type { DataflowNode } from '../model/types'
import { useCardHost } from './card'
import './print.css'

/** How much of a sound's words is shown while the sound is missing. */
const excerpt = 100

interface Props {
  node: DataflowNode
  isEditable: boolean
  children: string
}

/** An empty sheet that asks for its file. */
export function Placeholder({ node, isEditable, children }: Props) {
  const { actions } = useCardHost()
  const words = node.transcript ? cutText(node.transcript, excerpt) : children
  if (!isEditable) return <p className="placeholder">{words}</p>
  return (
    <div
      className="placeholder"
      role="button"
      tabIndex={0}
      title="双击选择文件"
      onDoubleClick={event => {
        event.stopPropagation()
        actions.pickFile(node.id)
      }}
      onKeyDown={event => {
        if (event.key !== 'Enter') return
        event.preventDefault()
        actions.pickFile(node.id)
      }}
    >
      {words}
    </div>
  )
}
