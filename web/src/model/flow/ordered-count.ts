import { imageOptionsOf } from '../models/capabilities'
import { isImageKind } from '../nodes/kinds'
import { dataNumber } from '../nodes/node-data'
import type { Dataflow, DataflowNode } from '../types'
import { inputAssets } from './values'

/**
 * How many pictures are ordered: one for a selection or for layers, whatever was chosen before. Cards of films offer no
 * number, so they order one.
 */
export function orderedCount(graph: Dataflow, node: DataflowNode): number {
  const isSingle =
    !isImageKind(node.kind) ||
    imageOptionsOf(node).operation !== undefined ||
    inputAssets(graph, node.id, 'mask').length > 0
  return isSingle ? 1 : (dataNumber(node, 'quantity') ?? 1)
}
