import { type ChangedPart, uploadAsset } from '../../api/assets'
import type { ImportedFile } from '../../model/graph/imports'
import { measureFilm } from '../../runs/draw'
import type { Editor } from '../editor'

/**
 * Takes a file into the canvas, for whatever shows it then; with `part` the whole picture. Leaving the canvas meanwhile asks
 * first.
 */
export async function uploadFile(
  { session, request, measures }: Editor,
  file: File,
  part?: ChangedPart,
): Promise<ImportedFile> {
  const canvasId = await session.ensureCanvas()
  if (!canvasId) throw new Error('请先创建画布')
  const take = async () => {
    const uploaded = await uploadAsset(request, canvasId, file, undefined, undefined, part)
    // Its card has its shape from the start: upright films would grow over others, and out of sight.
    const size = uploaded.mimeType.startsWith('video/') ? await measureFilm(file) : undefined
    if (size) measures.setPicture(uploaded.assetId, size)
    return { ...uploaded, ...size }
  }
  return session.countUnsaved(take())
}
