import { createStore, type StoreApi } from 'zustand/vanilla'
import { readNodeModels } from '../api/node-models'
import { messageOf } from '../api/request'
import type { ModelCatalogView } from '../model/models/catalog'
import { reuseEqual } from '../model/reuse'

export interface ModelCatalogState extends ModelCatalogView {
  /** Why the last load failed; the models from before stay. */
  error: string
}

export interface ModelCatalog {
  state: StoreApi<ModelCatalogState>
  load(): Promise<void>
}

/** The models that the nodes of an open canvas offer. Empty until they have loaded. */
export function createModelCatalog(request: typeof fetch): ModelCatalog {
  const state = createStore<ModelCatalogState>(() => ({
    series: [],
    models: [],
    assistantModels: {},
    modelDefaults: {},
    error: '',
  }))
  let loads = 0
  return {
    state,
    async load() {
      loads += 1
      const load = loads
      try {
        const catalog = await readNodeModels(request)
        if (load === loads) state.setState(reuseEqual(state.getState(), { ...catalog, error: '' }))
      } catch (error) {
        if (load === loads) state.setState({ error: messageOf(error, '模型列表加载失败') })
      }
    },
  }
}
