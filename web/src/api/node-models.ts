import type { ModelCatalogView } from '../model/models/catalog'
import { requestJson } from './request'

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
