import type { Size } from '../geometry/box'
import type { ModelEntry } from '../models/catalog'
import { pickResolution } from '../models/traits'
import type { Id } from '../types'
import type { ExpandLayout } from './expand-layout'
import type { EditAnnotation, ImageSelection } from './selection'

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
}

interface Task {
  /** A new one for each order; the generation goes by it. */
  requestId: Id
  canvasId: Id
  /** The picture that is edited. */
  assetId: Id
  /** What the user asks for; may be empty. */
  description: string
  /** In milliseconds. */
  startedAt: number
  model: TaskModel
}

export type EditMode = 'annotate' | 'erase' | 'layers' | 'remove-bg'

/** `width` and `height` are those of the picture in pixels. */
export interface ImageEditTask extends Task, Size {
  mode: EditMode
  /** The selection as a stored picture, white where it is selected; empty when there is none. */
  maskAssetId: Id | ''
  selection: ImageSelection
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
  targetWidth: number
  targetHeight: number
  layout: ExpandLayout
  featherPercent: number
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
  }
}
