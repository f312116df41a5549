import { uploadFile } from '../../canvas/commands/upload'
import type { Editor } from '../../canvas/editor'
import type { EditDraft } from '../../model/edits/drafts'
import { annotationPrompt } from '../../model/edits/prompts'
import { compactSelection, longestSelection } from '../../model/edits/selection'
import { sentPart } from '../../model/edits/sent-part'
import {
  type EditMode,
  type ImageEditTask,
  nothingSelected,
  type TaskModel,
} from '../../model/edits/tasks'
import type { Size } from '../../model/geometry/box'
import { newId } from '../../model/new-id'
import { characterCount } from '../../model/text'
import type { Id } from '../../model/types'
import { pngFile } from '../../runs/picture-files'
import { workOnPicture } from '../../runs/picture-work'

/** A new order for a picture, with nothing selected. */
export async function newTask(
  { session }: Editor,
  mode: EditMode,
  assetId: Id,
  { width, height }: Size,
  model: TaskModel,
): Promise<ImageEditTask> {
  const canvasId = await session.ensureCanvas()
  if (!canvasId) throw new Error('请先创建画布')
  return {
    mode,
    requestId: newId(),
    canvasId,
    assetId,
    maskAssetId: '',
    description: '',
    model,
    width,
    height,
    selection: nothingSelected,
    annotations: [],
    featherPercent: 0,
    startedAt: Date.now(),
  }
}

/** Stores the selection as a picture. Tells what is selected, in parts of the picture's sides. */
async function storeSelection(editor: Editor, draft: EditDraft) {
  const { width, height, selection, annotations } = draft
  const drawn = await workOnPicture('drawSelection', [{ width, height }, selection, annotations])
  const { assetId } = await uploadFile(editor, pngFile(drawn.mask, 'selection.png'), drawn.place)
  return { assetId, selected: drawn.selected }
}

/** The order for what was drawn. Its result is shown first, or goes to a card of its own. */
export async function taskOfDraft(
  editor: Editor,
  mode: 'annotate' | 'erase',
  draft: EditDraft,
  model: TaskModel,
  isPreview: boolean,
): Promise<ImageEditTask> {
  const { annotations, featherPercent } = draft
  const selection = compactSelection(draft.selection)
  const description = draft.description.trim()
  // Refuses what is too long before anything is stored.
  annotationPrompt(description, annotations, draft)
  const isLong = (part: unknown, most: number) => characterCount(JSON.stringify(part)) > most
  if (isLong(selection, longestSelection)) {
    throw new Error('涂抹内容过多，请撤销部分笔触或改用框选')
  }
  if (isPreview && isLong(annotations, 12_000)) {
    throw new Error('标记过多，请删除部分标记后再生成')
  }
  const task = await newTask(editor, mode, draft.sourceAssetId, draft, model)
  const isSelected = mode === 'erase'
  const mask = isSelected || isPreview ? await storeSelection(editor, draft) : undefined
  return {
    ...task,
    maskAssetId: mask?.assetId ?? '',
    part: isSelected && mask ? sentPart(draft, mask.selected, model.defaultResolution) : undefined,
    description,
    selection: isSelected ? selection : nothingSelected,
    annotations,
    featherPercent,
  }
}
