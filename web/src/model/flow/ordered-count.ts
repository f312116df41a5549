import { imageOptionsOf } from '../models/capabilities'
import { dataNumber } from '../nodes/node-data'
import type { Dataflow, DataflowNode } from '../types'
import { inputAssets } from './values'

/** How many pictures are ordered: one for a selection or for layers, whatever was chosen before. */
export function orderedCount(graph: Dataflow, node: DataflowNode): number {
  const isSingle =
    imageOptionsOf(node).operation !== undefined || inputAssets(graph, node.id, 'mask').length > 0
  return isSingle ? 1 : (dataNumber(node, 'quantity') ?? 1)
}
