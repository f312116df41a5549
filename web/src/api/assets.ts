import { mediaUrl } from '../host/media-url'
import type { Id } from '../model/types'

/** The address of a canvas file, ready for a media element; with `width` a thumbnail of that width. */
export function canvasAssetUrl(
  canvasId: Id,
  assetId: Id,
  {
    review = false,
    width,
    cover = false,
  }: { review?: boolean; width?: number; cover?: boolean } = {},
): string {
  const query = new URLSearchParams()
  if (review) query.set('review', '1')
  if (width) {
    query.set('thumb', '1')
    query.set('w', String(width))
  }
  if (cover) query.set('cover', '1')
  const path = `/api/ai-canvases/${encodeURIComponent(canvasId)}/assets/${encodeURIComponent(assetId)}`
  return mediaUrl(query.size ? `${path}?${query}` : path)
}
