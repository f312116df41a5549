import { editTaskOf } from '../../model/edits/tasks'
import { editedFrom, versionsOf } from '../../model/graph/versions'
import { dataNumber } from '../../model/nodes/node-data'
import type { Box, DataflowNode, Id } from '../../model/types'

/** What a card's pictures are compared with: the one of two with the other, an edited one with its original. */
export function comparedPair(
  node: DataflowNode,
  shown: readonly Id[],
  active: Id | undefined,
): [Id, Id] | undefined {
  if (shown.length === 2) return [shown[0], shown[1]]
  const before = editedFrom(node)
  if (shown.length !== 1 || !active || !before) return undefined
  // A crop of the result no longer has its shape.
  const versions = versionsOf(node, active)
  return versions.indexOf(active) === versions.indexOf(before) + 1 ? [before, active] : undefined
}

/** Where an enlarged picture shows the one that it was made of, in parts of its sides. */
export function originalInFrame(node: DataflowNode): Box | undefined {
  const task = editTaskOf(node)
  if (task?.mode !== 'expand') return undefined
  const { targetWidth: width = 0, targetHeight: height = 0 } = task
  const { left, right, top, bottom } = task.layout.margins
  // Some models keep to no frame.
  const fits =
    dataNumber(node, 'sourceWidth') === width && dataNumber(node, 'sourceHeight') === height
  if (!fits || width === 0 || height === 0) return undefined
  return {
    x: left / width,
    y: top / height,
    width: 1 - (left + right) / width,
    height: 1 - (top + bottom) / height,
  }
}
