import type { Id } from '../types'

export type MediaKind = 'image' | 'video'

/** A model as the server lists it for canvas nodes. */
export interface ModelEntry {
  id: string
  label?: string
  /** "image" when absent. */
  mediaKind?: MediaKind
  series?: string
  capabilities?: string[]
  canvasFeatured?: boolean
  canvasEnabled?: boolean
  defaultResolution?: string
  resolutions?: string[]
  /** The shapes that it makes, "3:2"; none where nobody can choose, undefined where any may be chosen. */
  shapes?: string[]
  /**
   * How many pictures an order takes; undefined where nobody knows. From `references` on those of a film may be references;
   * fewer are its first and its last frame, as the first two always are without that number.
   */
  pictures?: { least: number; most: number; references?: number }
  /** Why no order of a card would be taken. */
  refusal?: string
  /** False for a model that makes 4K from words alone. */
  editsAt4K?: boolean
  /** The dearer mode in which its maker makes a film with a last frame, by its own name. */
  lastFrameMode?: string
  providerId?: string
  providerProtocol?: string
  protocol?: string
  templateId?: string
  upstreamModelId?: string
  maxReferenceImages?: number | null
  videoV1VideoReferenceField?: string
  imagePricesYuan?: Record<string, number | null>
  pricePerImageYuanMin?: number | null
}

export interface SeriesEntry {
  id: string
  kind: MediaKind
  label: string
  hideWhenEmpty: boolean
  canvasFeatured: boolean
  available: boolean
  taskTags: string[] | null
}

export interface ServiceModels {
  modelIds: Id[]
  defaultModelId?: Id
  models: { id: Id; label: string }[]
  /** Why there are none, where it isn't for want of a model. */
  refusal?: string
}

export type ServiceKind = 'chat' | 'mark' | 'speech'

export type ModelDefaults = Partial<Record<MediaKind | ServiceKind, Id>>

export interface ModelCatalogView {
  series: SeriesEntry[]
  models: ModelEntry[]
  assistantModels: Partial<Record<ServiceKind, ServiceModels>>
  modelDefaults: ModelDefaults
}

export const mediaKindOf = (model: ModelEntry): MediaKind => model.mediaKind ?? 'image'
