import { dataText } from '../../model/nodes/node-data'
import type { DataflowNode, Id } from '../../model/types'

/** What a card's pictures are compared with: the one of two with the other, an edited one with its original. */
export function comparedPair(
  node: DataflowNode,
  shown: readonly Id[],
  active: Id | undefined,
): [Id, Id] | undefined {
  if (shown.length === 2) return [shown[0], shown[1]]
  const before = dataText(node, 'editOriginalId') || dataText(node, 'expandedFromAssetId')
  const isEdited = shown.length === 1 && active && before && before !== active
  return isEdited ? [before, active] : undefined
}
