import { uploadAsset } from '../../api/assets'
import type { ImportedFile } from '../../model/graph/imports'
import type { Editor } from '../editor'

/** Takes a file into the canvas, for whatever shows it then. Leaving the canvas meanwhile asks first. */
export async function uploadFile({ session, request }: Editor, file: File): Promise<ImportedFile> {
  const canvasId = await session.ensureCanvas()
  if (!canvasId) throw new Error('请先创建画布')
  return session.countUnsaved(uploadAsset(request, canvasId, file))
}
