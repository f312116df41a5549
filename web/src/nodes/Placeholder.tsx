import type { DataflowNode } from '../model/types'
import { useCardHost } from './card'
import './print.css'

interface Props {
  node: DataflowNode
  isEditable: boolean
  children: string
}

/** An empty sheet that asks for its file. */
export function Placeholder({ node, isEditable, children }: Props) {
  const { actions } = useCardHost()
  if (!isEditable) return <p className="placeholder">{children}</p>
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
      {children}
    </div>
  )
}
