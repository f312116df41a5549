import {
  type MediaKind,
  type ModelCatalogView,
  type ModelEntry,
  mediaKindOf,
} from '../models/catalog'
import { nodeModel } from '../models/choices'
import { kindOfSeries, mediaOfKind, modelSeries } from '../models/series'
import type { DataflowNode, Id, NodeKind } from '../types'

/** What the assistant has to know of the models. */
export type OfferedModels = Pick<ModelCatalogView, 'models' | 'modelDefaults'>

/** A model that the assistant may choose, with the kind of node that works with it. */
export interface OfferedModel {
  kind: NodeKind
  model: ModelEntry
}

export function offeredModels(models: readonly ModelEntry[], media?: MediaKind): OfferedModel[] {
  return models.flatMap(model => {
    const series = model.canvasFeatured === false ? undefined : modelSeries(model)
    if (!series || mediaKindOf(model) !== media) return []
    return [{ kind: kindOfSeries(media, series), model }]
  })
}

export const findOffered = (
  models: readonly ModelEntry[],
  media: MediaKind | undefined,
  modelId: Id,
): OfferedModel | undefined =>
  offeredModels(models, media).find(({ model }) => model.id === modelId)

/** The model for a node that names `modelId` or none: then a present one has what its card shows. */
export function chooseOffered(
  { models, modelDefaults }: OfferedModels,
  kind: NodeKind,
  modelId: Id | undefined,
  present: DataflowNode | undefined,
): OfferedModel | undefined {
  const media = mediaOfKind(kind)
  if (!media) return undefined
  const standard = modelDefaults[media]
  const wanted = modelId ?? (present ? nodeModel(present, models, standard).model?.id : standard)
  const found = findOffered(models, media, wanted ?? '')
  if (found || modelId || present) return found
  return offeredModels(models, media).find(offered => offered.kind === kind)
}

/** A model that lists no resolutions takes any. */
export const hasResolution = ({ resolutions }: ModelEntry, resolution: string): boolean =>
  !resolutions?.length || resolutions.includes(resolution)
