import * as v from 'valibot'
import { text } from '../document/schema-values'
import type { Size } from '../geometry/box'
import { dataText, type NodeData } from '../nodes/node-data'
import { characterCount } from '../text'
import type { DataflowNode, Id } from '../types'
import {
  type LocalSelection,
  localPreviewOf,
  localSelectionOf,
  onPicture,
  storedSelection,
} from './local-image'
import { longestDescription } from './prompts'
import { compactSelection, type ImageSelection } from './selection'
import { type EditMode, type ImageEditTask, parsed, previewTaskOf } from './tasks'

/** Edits of a part of a picture: of what stands at marks, or of what is selected. */
export type LocalMode = Extract<EditMode, 'annotate' | 'erase'>

/** What an edit of a part of a picture is made of, while it is prepared. */
export interface EditDraft extends LocalSelection {
  description: string
}

const keys = { annotate: 'markDraft', erase: 'eraseDraft' } as const

const storedDraft = v.object({
  ...storedSelection.entries,
  description: text(longestDescription),
})

/** What a node keeps of an edit that was not ordered yet. What is damaged counts as nothing. */
export function draftOf(node: DataflowNode, mode: LocalMode, assetId: Id): EditDraft | undefined {
  const found = v.safeParse(storedDraft, parsed(dataText(node, keys[mode])))
  return found.success ? onPicture(found.output, assetId) : undefined
}

const longestDraft = 50_000

export function draftText(draft: EditDraft): string {
  const written = JSON.stringify({ ...draft, selection: compactSelection(draft.selection) })
  if (characterCount(written) > longestDraft) throw new Error('草稿内容过多，请精简后再保存')
  return written
}

export const draftData = (mode: LocalMode, written: string): NodeData => ({ [keys[mode]]: written })

const defaultDescription = { annotate: '', erase: '移除选中内容并自然补全背景' }
const defaultFeather = 5

/** Erasing knows strokes only, so a framed rectangle becomes one. */
export function asStrokes({ tool, rect, strokes }: ImageSelection): ImageSelection {
  if (tool !== 'rectangle') return { tool, rect: null, strokes }
  if (!rect) return { tool: 'brush', rect: null, strokes: [] }
  const { x, y, width, height } = rect
  const points = [
    { x, y },
    { x: x + width, y: y + height },
  ]
  return { tool: 'brush', rect: null, strokes: [{ width: 1, shape: 'rectangle', points }] }
}

/** Where an edit of a picture begins: at its draft, or at what the last edit of it was made of. */
export function firstDraft(
  node: DataflowNode,
  mode: LocalMode,
  assetId: Id,
  { width, height }: Size,
): EditDraft {
  const task: ImageEditTask | undefined = previewTaskOf(node, assetId)
  const ordered = mode === 'erase' && task?.annotations.length ? undefined : task
  const found =
    draftOf(node, mode, assetId) ??
    ordered ??
    localPreviewOf(node, assetId) ??
    localSelectionOf(node, assetId)
  const words = found && 'description' in found ? found.description : ''
  const nothing: ImageSelection = { tool: 'brush', rect: null, strokes: [] }
  return {
    sourceAssetId: assetId,
    width,
    height,
    featherPercent: found?.featherPercent ?? defaultFeather,
    selection: mode === 'erase' && found ? asStrokes(found.selection) : nothing,
    annotations: (mode === 'annotate' && found?.annotations) || [],
    description: words || defaultDescription[mode],
  }
}

export interface LeftEdit {
  mode: EditMode
  /** An order or a result waits on the node; else it is only a draft. */
  isPreview: boolean
}

/** What an earlier edit has left on a node for a picture, for which its editor must be found again. */
export function leftEdit(node: DataflowNode, assetId: Id): LeftEdit | undefined {
  const left = previewTaskOf(node, assetId) ?? localPreviewOf(node, assetId)
  if (left) return { mode: left.annotations.length > 0 ? 'annotate' : 'erase', isPreview: true }
  if (node.imageWorkbenchPreview?.sourceAssetId === assetId) {
    return { mode: 'remove-bg', isPreview: true }
  }
  return draftOf(node, 'annotate', assetId) && { mode: 'annotate', isPreview: false }
}
