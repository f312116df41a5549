import { importFiles } from '../../canvas/commands/import'
import { maxReferenceImages } from '../../model/assistant/references'
import { addReferences, referencesFor, tooManyPictures } from '../references'
import type { Assistant } from '../state'

/** Puts pictures on the canvas and attaches them to the next message. */
export async function addPictures(assistant: Assistant, files: readonly File[]): Promise<void> {
  const { editor } = assistant
  if (!editor.isEditable()) return
  if (!files.every(({ type }) => type.startsWith('image/'))) {
    editor.notify('请添加图片文件')
    return
  }
  const { images } = referencesFor(assistant, '')
  if (images.length + files.length > maxReferenceImages) {
    editor.notify(tooManyPictures(assistant))
    return
  }
  const ids = await importFiles(editor, files, { isSeen: true })
  if (ids.length > 0) addReferences(assistant, ids)
}
