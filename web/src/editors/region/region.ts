import { changeNode } from '../../canvas/commands/cards'
import { cutPart } from '../../canvas/commands/cut-part'
import type { Editor } from '../../canvas/editor'
import type { Size } from '../../model/geometry/box'
import { localEditData, readLocalEdit } from '../../model/nodes/local-edit'
import { withData } from '../../model/nodes/node-data'
import type { Box, DataflowNode, Id } from '../../model/types'

/** The region that the node has of this picture, else the middle of it. */
export function firstRegion(node: DataflowNode, sourceId: Id, picture: Size): Box {
  const { sourceAssetId, crop } = readLocalEdit(node)
  const fits =
    crop && crop.x + crop.width <= picture.width && crop.y + crop.height <= picture.height
  if (sourceAssetId === sourceId && fits) return crop
  const half = (side: number) => Math.min(side, Math.max(16, Math.round(side / 2)))
  const [width, height] = [half(picture.width), half(picture.height)]
  return {
    x: Math.floor((picture.width - width) / 2),
    y: Math.floor((picture.height - height) / 2),
    width,
    height,
  }
}

/** Makes a region of the source what the node gives on. Rejects with a text for the user. */
export async function publishRegion(
  editor: Editor,
  nodeId: Id,
  sourceAssetId: Id,
  source: Size,
  crop: Box,
  featherPercent: number,
): Promise<void> {
  const cropAssetId = await cutPart(editor, sourceAssetId, source, crop)
  const region = localEditData({
    sourceAssetId,
    sourceWidth: source.width,
    sourceHeight: source.height,
    crop,
    featherPercent,
  })
  // Should the canvas not be saved, it says so itself; the region is on it.
  changeNode(editor, nodeId, node =>
    withData(node, region, {
      cropAssetId,
      outputRevision: (node.outputRevision ?? 0) + 1,
      status: 'ready',
      error: undefined,
    }),
  )
}
