import type { ModelCatalogView, ModelDefaults } from '../model/models/catalog'
import { jsonBody, requestJson } from './request'

/** The models and series that canvas nodes offer. */
export async function readNodeModels(request: typeof fetch): Promise<ModelCatalogView> {
  const answer = await requestJson<Partial<ModelCatalogView>>(
    request,
    '/api/ai-canvases/dataflow-models',
    undefined,
    '模型列表加载失败',
  )
  const { series = [], models = [], assistantModels = {}, modelDefaults = {} } = answer
  return { series, models, assistantModels, modelDefaults }
}

/** The models that nodes and the assistant take when nobody chooses one. Kinds that are left out stay. */
export async function saveModelDefaults(
  request: typeof fetch,
  defaults: ModelDefaults,
): Promise<ModelDefaults> {
  const { modelDefaults } = await requestJson<{ modelDefaults: ModelDefaults }>(
    request,
    '/api/ai-canvases/dataflow-model-defaults',
    jsonBody('PUT', defaults),
    '默认模型保存失败，请重试',
  )
  return modelDefaults
}
