import { changeNode } from '../canvas/commands/cards'
import { useEditor } from '../canvas/editor'
import { type NodeData, withData } from '../model/nodes/node-data'
import type { DataflowNode } from '../model/types'

export type EditNode = (data: NodeData, fields?: Partial<DataflowNode>) => void

/** Changes values in a node's `data`, and fields of its own beside them. */
export function useNodeEdit({ id }: DataflowNode): EditNode {
  const editor = useEditor()
  return (data, fields) => {
    changeNode(editor, id, node => withData(node, data, fields))
  }
}
