import { capabilityProfile } from '../model/models/capabilities'
import {
  type MediaKind,
  type ModelCatalogView,
  type ModelEntry,
  mediaKindOf,
} from '../model/models/catalog'
import { modelSeries } from '../model/models/series'
import type { Id } from '../model/types'
import type { AssistantState } from './state'

/** The models that new nodes of the assistant may take. */
export const mediaModels = (models: readonly ModelEntry[], media: MediaKind): ModelEntry[] =>
  models.filter(
    model =>
      mediaKindOf(model) === media &&
      !model.refusal &&
      model.canvasEnabled !== false &&
      model.canvasFeatured !== false &&
      modelSeries(model) !== undefined,
  )

/** The models that can change a picture by words. */
export const editModels = (models: readonly ModelEntry[]): ModelEntry[] =>
  mediaModels(models, 'image').filter(model => capabilityProfile(model).imageEdit)

/** The model and resolution for a marked picture: what the user chose, else what the settings say. */
export function chosenEdit(
  { models, modelDefaults }: Pick<ModelCatalogView, 'models' | 'modelDefaults'>,
  { modelId, resolution }: AssistantState['editModel'],
): { model?: ModelEntry; resolution: string } {
  const offered = editModels(models)
  const find = (id: Id | undefined) => offered.find(model => model.id === id)
  const model = find(modelId) ?? find(modelDefaults.image) ?? offered[0]
  const resolutions = model?.resolutions ?? []
  const wanted = [resolution, model?.defaultResolution].find(
    item => item !== undefined && resolutions.includes(item),
  )
  return { model, resolution: wanted ?? resolutions[0] ?? '' }
}
