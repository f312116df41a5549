import { type PicturePart, uploadMade } from '../api/assets'
import type { Stitch } from '../model/flow/local-edits'
import type { Id } from '../model/types'
import { inTurn } from './in-turn'
import type { MaskTools } from './masks'
import { pngFile, readFile } from './picture-files'

export interface PictureTools extends Pick<MaskTools, 'workOnPicture' | 'measure'> {
  request: typeof fetch
  assetUrl(assetId: Id, options?: { part?: PicturePart }): string
}

/**
 * Puts an edited region back into the picture it was cut from, with soft edges. Gives the id of the picture; what was made of
 * the same `sources` has the same one.
 */
export async function stitchLocalEdit(
  { request, assetUrl, workOnPicture, measure }: PictureTools,
  canvasId: Id,
  { sourceId, editedId, crop, featherPercent }: Omit<Stitch, 'key'>,
  sources: readonly Id[],
  signal: AbortSignal,
): Promise<Id> {
  const photo = await measure(assetUrl(sourceId))
  if (!photo) throw new Error('原图尺寸无效')
  // With what lies next to the region: there it goes over into the picture.
  const [x, y] = [Math.max(0, crop.x - 1), Math.max(0, crop.y - 1)]
  const width = Math.min(photo.width, crop.x + crop.width + 1) - x
  const height = Math.min(photo.height, crop.y + crop.height + 1) - y
  const part = { box: { x, y, width, height }, photo }
  const image = await inTurn(part.box, signal, async () => {
    const [source, edited] = await Promise.all([
      readFile(request, assetUrl(sourceId, { part }), '原图尺寸无效', signal),
      readFile(request, assetUrl(editedId), '局部拼贴失败', signal),
    ])
    const place = { ...crop, x: crop.x - x, y: crop.y - y }
    return workOnPicture('stitchRegion', [source, edited, place, featherPercent], signal)
  })
  const file = pngFile(image, 'local-edit-stitched.png')
  return uploadMade(request, canvasId, file, sources, { of: sourceId, x, y })
}
