import * as v from 'valibot'
import { finite, id, text, whole } from '../document/schema-values'
import type { Size } from '../geometry/box'
import { maxPixels } from '../limits'
import type { ModelEntry } from '../models/catalog'
import { pickResolution } from '../models/traits'
import { dataText } from '../nodes/node-data'
import { characterCount } from '../text'
import type { Box, DataflowNode, Id } from '../types'
import type { ExpandLayout } from './expand-layout'
import { longestDescription } from './prompts'
import type { EditAnnotation, ImageSelection } from './selection'
import { annotations, box, name, percent, pixel, selection } from './stored-parts'

/**
 * Paid edits of one picture. Each is stored as JSON in the node that takes its result before anything is ordered, so
 * that whoever opens the canvas next asks for that order and never places it again.
 */

/** The model that a task goes to, as it was then. */
export interface TaskModel {
  id: string
  label: string
  providerId: string
  providerProtocol: string
  upstreamModelId: string
  /** The size that is ordered. */
  defaultResolution: string
  description: string
  resolutions: string[]
  pictures?: ModelEntry['pictures']
}

interface Task {
  /** A new one for each order; the generation goes by it. */
  requestId: Id
  canvasId: Id
  /** The picture that is edited. */
  assetId: Id
  /** What the user asks for; may be empty. */
  description: string
  model: TaskModel
}

export type EditMode = 'annotate' | 'erase' | 'layers' | 'remove-bg'

/** `width` and `height` are those of the picture in pixels. */
export interface ImageEditTask extends Task, Size {
  mode: EditMode
  /** In milliseconds. */
  startedAt: number
  /** The selection as a stored picture, white where it is selected; empty when there is none. */
  maskAssetId: Id | ''
  selection: ImageSelection
  /** What is sent of a large picture, with the selection in it. */
  part?: Box
  annotations: EditAnnotation[]
  /** From 0 to 25. */
  featherPercent: number
  /** The most pictures that taking apart may give, the background included. */
  layerMaxImages?: number
  /** What a cut-out keeps, in the user's words. */
  cutoutSubject?: string
}

export interface ExpandTask extends Task {
  mode: 'expand'
  startedAt?: number
  /** Of the enlarged picture. Tasks of older canvases may lack what is optional here. */
  targetWidth?: number
  targetHeight?: number
  layout: ExpandLayout
  featherPercent?: number
}

export type EditTask = ImageEditTask | ExpandTask

export const nothingSelected: ImageSelection = { tool: 'rectangle', rect: null, strokes: [] }

export const taskModel = (model: ModelEntry, resolution?: string): TaskModel => {
  const size = resolution ?? pickResolution(model)
  return {
    id: model.id,
    label: model.label ?? model.id,
    providerId: model.providerId ?? '',
    providerProtocol: model.providerProtocol ?? '',
    upstreamModelId: model.upstreamModelId ?? '',
    defaultResolution: size,
    description: '',
    resolutions: [size],
    pictures: model.pictures,
  }
}

const longestTask = 50_000

const shared = { requestId: id, canvasId: name, assetId: name }

const imageEditTask = v.pipe(
  v.object({
    ...shared,
    startedAt: finite,
    mode: v.picklist(['annotate', 'erase', 'layers', 'remove-bg']),
    maskAssetId: v.string(),
    description: text(longestDescription),
    model: v.object({ id: name, label: v.string(), defaultResolution: v.string() }),
    width: whole(1),
    height: whole(1),
    selection,
    part: v.optional(box),
    annotations,
    featherPercent: percent,
    layerMaxImages: v.optional(whole(2, 100)),
    cutoutSubject: v.optional(text(500)),
  }),
  v.check(({ width, height }) => width * height <= maxPixels),
  v.check(task => task.annotations.every(({ x, y }) => x < task.width && y < task.height)),
)

/** Older canvases hold tasks of this kind without some of its members. */
const expandTask = v.object({
  ...shared,
  startedAt: v.optional(finite),
  description: v.string(),
  model: v.object({
    id: v.string(),
    label: v.string(),
    providerId: v.string(),
    defaultResolution: v.string(),
  }),
  targetWidth: v.optional(whole(1)),
  targetHeight: v.optional(whole(1)),
  featherPercent: v.optional(percent),
  layout: v.object({
    x: finite,
    y: finite,
    margins: v.object({ left: pixel, right: pixel, top: pixel, bottom: pixel }),
  }),
})

const isImageEdit = (task: unknown): task is ImageEditTask => v.is(imageEditTask, task)
const isExpansion = (task: unknown): task is Omit<ExpandTask, 'mode'> => v.is(expandTask, task)

/** The text that a node keeps. Throws when it could not be read again: what is paid must be found. */
export function taskText(task: EditTask): string {
  const written = JSON.stringify(task)
  if (characterCount(written) > longestTask) throw new Error('编辑内容过多，请精简后再生成')
  if (!(task.mode === 'expand' ? isExpansion(task) : isImageEdit(task))) {
    throw new Error('编辑内容无效，请重新编辑')
  }
  return written
}

/** Undefined for what is no JSON. */
export function parsed(written: string): unknown {
  try {
    return JSON.parse(written)
  } catch {
    return undefined
  }
}

/** The order whose result a node shows before it is adopted. Such tasks change what is selected. */
export function previewTaskOf(node: DataflowNode, assetId: Id): ImageEditTask | undefined {
  const stored = parsed(dataText(node, 'localImageTask'))
  const task = typeof stored === 'object' ? { mode: 'erase', ...stored } : undefined
  return isImageEdit(task) && task.assetId === assetId ? task : undefined
}

/** An enlargement that an older version has ordered and not brought in yet. */
export function expandTaskOf(node: DataflowNode): ExpandTask | undefined {
  const task = parsed(dataText(node, 'expandTask'))
  return isExpansion(task) ? { ...task, mode: 'expand' } : undefined
}

/** The edit that a card waits for or has given up, or that its picture came from. */
export function editTaskOf(node: DataflowNode): EditTask | undefined {
  const task = parsed(dataText(node, 'imageEditJob'))
  const isOwn = (found: EditTask) =>
    found.assetId === dataText(node, 'editOriginalId') &&
    // A card waits for no request once it is over.
    [found.requestId, ''].includes(dataText(node, 'generationRequestId')) &&
    found.mode === dataText(node, 'editModeName')
  if (isImageEdit(task)) return isOwn(task) ? task : undefined
  const expansion: EditTask | undefined = isExpansion(task)
    ? { ...task, mode: 'expand' }
    : undefined
  return expansion && isOwn(expansion) ? expansion : undefined
}
