import { type ModelCatalogView, type ModelEntry, mediaKindOf } from '../models/catalog'
import { kindOfSeries, mediaOfKind, modelSeries } from '../models/series'
import { isImageKind, isVideoKind, newNode, paletteWidth } from '../nodes/kinds'
import { withData } from '../nodes/node-data'
import type { DataflowNode, Id, NodeKind, Point } from '../types'

function defaultModel(
  kind: NodeKind,
  { models, modelDefaults }: ModelCatalogView,
): ModelEntry | undefined {
  const media = mediaOfKind(kind)
  const usable = models.filter(model => mediaKindOf(model) === media && modelSeries(model))
  return usable.find(({ id }) => id === (media && modelDefaults[media])) ?? usable[0]
}

const talks = new Set<NodeKind>(['ai-chat', 'image-prompt-extract'])

/** A new node as the palette makes it, with the model that is set as default for its kind. */
export function paletteNode(
  kind: NodeKind,
  id: Id,
  at: Point,
  catalog: ModelCatalogView,
): DataflowNode {
  const width = paletteWidth(kind)
  if (!isImageKind(kind) && !isVideoKind(kind)) {
    const { chat, speech } = catalog.modelDefaults
    const modelId = talks.has(kind) ? chat : kind === 'ai-tts' ? speech : undefined
    return { ...newNode(kind, id, at), width, ...(modelId && { modelId }) }
  }
  const model = defaultModel(kind, catalog)
  const series = model && modelSeries(model)
  if (!series) return { ...newNode(kind, id, at), width }
  const ownKind = kindOfSeries(mediaKindOf(model), series)
  const data = { modelSeries: series, resolution: model.defaultResolution ?? null }
  return withData(newNode(ownKind, id, at), data, { width, modelId: model.id })
}
