import { type PicturePart, uploadMade } from '../api/assets'
import type { Size } from '../model/geometry/box'
import type { Box, Id } from '../model/types'
import { inTurn } from './in-turn'
import { pngFile, readFile } from './picture-files'
import type { workOnPicture } from './picture-work'

interface Tools {
  request: typeof fetch
  assetUrl(assetId: Id, options?: { part?: PicturePart }): string
  workOnPicture: typeof workOnPicture
}

export interface SelectedPart {
  assetId: Id
  maskAssetId: Id
  size: Size
  /** What the model was shown of a large picture. */
  part?: Box
  featherPercent: number
}

/** Puts what a model painted into its source, softly and only where that was selected. Gives the id of the picture. */
export async function keepUnselected(
  { request, assetUrl, workOnPicture }: Tools,
  canvasId: Id,
  { assetId, maskAssetId, size, part, featherPercent }: SelectedPart,
  editedId: Id,
  signal: AbortSignal,
): Promise<Id> {
  const shown = part && { part: { box: part, photo: size } }
  const composed = await inTurn(part ?? size, signal, async () => {
    const [source, edited, mask] = await Promise.all([
      readFile(request, assetUrl(assetId, shown), '无法读取原图', signal),
      readFile(request, assetUrl(editedId), '编辑结果无法读取，请查询原任务', signal),
      readFile(request, assetUrl(maskAssetId, shown), '蒙版无法读取', signal),
    ])
    return workOnPicture(
      'composeErase',
      [source, edited, mask, part ?? size, featherPercent],
      signal,
    )
  })
  const file = pngFile(composed, 'erase.png')
  const place = part && { of: assetId, x: part.x, y: part.y }
  return uploadMade(request, canvasId, file, [editedId, assetId, maskAssetId], place)
}
