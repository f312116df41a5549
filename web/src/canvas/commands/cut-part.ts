import { cropPicture } from '../../api/media'
import type { Size } from '../../model/geometry/box'
import type { Box, Id } from '../../model/types'
import type { Editor } from '../editor'

/**
 * Stores a part of a picture of the canvas, in pixels, as one of its own. The server cuts it: a page stands still for
 * half a minute while it writes a large photo. Leaving the canvas meanwhile asks first.
 */
export async function cutPart(
  { session, request, measures }: Editor,
  assetId: Id,
  { width, height }: Size,
  part: Box,
): Promise<Id> {
  const canvasId = await session.ensureCanvas()
  if (!canvasId) throw new Error('请先创建画布')
  const rect = {
    x: part.x / width,
    y: part.y / height,
    width: part.width / width,
    height: part.height / height,
  }
  const cut = await session.countUnsaved(cropPicture(request, canvasId, { assetId, rect }))
  measures.setPicture(cut.assetId, { width: cut.width, height: cut.height })
  return cut.assetId
}
