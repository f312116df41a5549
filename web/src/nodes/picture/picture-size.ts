import { usePicture } from '../../editors/use-picture'
import type { Size } from '../../model/geometry/box'
import { isPictureSize } from '../../model/nodes/kinds'
import { dataNumber } from '../../model/nodes/node-data'
import type { DataflowNode, Id } from '../../model/types'

function storedSize(node: DataflowNode): Size | undefined {
  const width = dataNumber(node, 'sourceWidth') ?? 0
  const height = dataNumber(node, 'sourceHeight') ?? 0
  return isPictureSize(width, height) ? { width, height } : undefined
}

/**
 * The size in pixels of a picture that a card shows. Thumbnails do not tell it, so the picture itself is asked
 * once where the node does not know; its pixels are never decoded for that.
 */
export function usePictureSize(
  node: DataflowNode,
  assetId: Id | undefined,
  isOnlyOne: boolean,
  isWanted: boolean,
): Size | undefined {
  const stored = isOnlyOne ? storedSize(node) : undefined
  const loaded = usePicture(assetId, isWanted && !stored)
  return loaded.size ?? stored
}
