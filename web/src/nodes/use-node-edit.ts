import { type NodeData, withData } from '../model/nodes/node-data'
import type { DataflowNode } from '../model/types'
import { useCardHost } from './card'

export type EditNode = (data: NodeData, fields?: Partial<DataflowNode>) => void

/** Changes values in a node's `data`, and fields of its own beside them. */
export function useNodeEdit({ id }: DataflowNode): EditNode {
  const { actions } = useCardHost()
  return (data, fields) => {
    actions.update(id, node => withData(node, data, fields))
  }
}
