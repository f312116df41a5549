import { changeNode } from '../../canvas/commands/cards'
import { uploadFile } from '../../canvas/commands/upload'
import type { Editor } from '../../canvas/editor'
import type { Size } from '../../model/geometry/box'
import { localEditData, readLocalEdit } from '../../model/nodes/local-edit'
import { withData } from '../../model/nodes/node-data'
import type { Box, DataflowNode, Id } from '../../model/types'
import { pngFile, readFile } from '../../runs/picture-files'
import { workOnPicture } from '../../runs/picture-work'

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
  const file = await readFile(editor.request, editor.assetUrl(sourceAssetId), '无法载入原图')
  const png = await workOnPicture('cutPart', [file, source, crop])
  const { assetId: cropAssetId } = await uploadFile(editor, pngFile(png, 'local-edit-crop.png'))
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
