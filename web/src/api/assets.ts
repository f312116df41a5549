import { mediaUrl } from '../host/media-url'
import type { Size } from '../model/geometry/box'
import type { ImportedFile } from '../model/graph/imports'
import { idFor } from '../model/new-id'
import type { Box, Id, Point } from '../model/types'
import { patient, refusalOf, requestJson } from './request'

/** What lies in a box of a photo, or of its mask, in pixels of the photo. */
export interface PicturePart {
  box: Box
  photo: Size
}

const pathOf = (canvasId: Id) => `/api/ai-canvases/${encodeURIComponent(canvasId)}/assets`

/**
 * The address of a canvas file, ready for a media element; with `width` a thumbnail of that width, with `cover` the
 * poster of a film, which is refused while the media tools are missing, with `part` only that: the window's engine
 * takes seconds to cut it out of a photo.
 */
export function canvasAssetUrl(
  canvasId: Id,
  assetId: Id,
  {
    review = false,
    width,
    cover = false,
    part,
  }: { review?: boolean; width?: number; cover?: boolean; part?: PicturePart } = {},
): string {
  const query = new URLSearchParams()
  if (review) query.set('review', '1')
  // Without it the answer is the file itself, and some engines decode a whole film as one picture.
  if (width || cover) query.set('thumb', '1')
  if (width) query.set('w', String(width))
  if (cover) query.set('cover', '1')
  if (part) {
    const { box, photo } = part
    query.set('part', [box.x, box.y, box.width, box.height, photo.width, photo.height].join())
  }
  const path = `${pathOf(canvasId)}/${encodeURIComponent(assetId)}`
  return mediaUrl(query.size ? `${path}?${query}` : path)
}

interface UploadAnswer {
  asset: { id: Id; mimeType: string }
  width?: number
  height?: number
  text?: string
  isTextCut?: boolean
}

/** What a file changes of a stored picture, or of a black one of this size, and where. */
export interface ChangedPart extends Point {
  of: Id | Size
}

/**
 * Stores a file with a canvas. A picture with an `assetId` that is stored already is that one. With `part` it becomes the
 * whole picture.
 */
export async function uploadAsset(
  request: typeof fetch,
  canvasId: Id,
  file: File,
  failure = '导入失败',
  assetId?: Id,
  part?: ChangedPart,
): Promise<ImportedFile> {
  const body = new FormData()
  body.append('file', file, file.name)
  if (assetId) body.append('assetId', assetId)
  if (part) {
    const { of, x, y } = part
    if (typeof of === 'string') body.append('partOf', of)
    else body.append('maskSize', `${of.width},${of.height}`)
    body.append('place', `${x},${y}`)
  }
  const { asset, width, height, text, isTextCut } = await requestJson<UploadAnswer>(
    request,
    pathOf(canvasId),
    { method: 'POST', body },
    failure,
  )
  const { id, mimeType } = asset
  return { name: file.name, assetId: id, mimeType, width, height, text, isTextCut }
}

/** Stores a picture that was made of `sources`. Windows that make it at the same time get the same one. */
export async function uploadMade(
  request: typeof fetch,
  canvasId: Id,
  file: File,
  sources: readonly (Id | number)[],
  part?: ChangedPart,
): Promise<Id> {
  return (await uploadAsset(request, canvasId, file, undefined, idFor(...sources), part)).assetId
}

/** The type of a file, once the server can give it: it may have to make it first. Throws its refusal. */
export async function askForFile(request: typeof fetch, address: string): Promise<string> {
  const answer = await patient(request)(address, { headers: { range: 'bytes=0-0' } })
  if (!answer.ok) throw await refusalOf(answer, '下载失败')
  return answer.headers.get('content-type') ?? ''
}
