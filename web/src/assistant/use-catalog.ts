import { useStore } from 'zustand'
import { useEditor } from '../canvas/editor'
import type { ModelCatalogView } from '../model/models/catalog'

/** All models that the canvas offers. */
export const useCatalog = (): ModelCatalogView => useStore(useEditor().catalog.state)
