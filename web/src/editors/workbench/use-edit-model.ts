import { useState } from 'react'
import { useStore } from 'zustand'
import { useEditor } from '../../canvas/editor'
import type { EditMode, TaskModel } from '../../model/edits/tasks'
import { taskModel } from '../../model/edits/tasks'
import { canMake } from '../../model/models/capabilities'
import { type ModelEntry, mediaKindOf } from '../../model/models/catalog'
import { isSpecialEditModel, modelOnCanvas, pickResolution } from '../../model/models/traits'
import { expectedPrice, perLayer } from '../../model/price'
import type { DataflowNode, Id } from '../../model/types'
import { useWantedSize } from '../room/use-wanted-size'

export interface EditModel {
  models: ModelEntry[]
  model?: ModelEntry
  choose(modelId: Id): void
  sizes: string[]
  size: string
  chooseSize(size: string): void
  /** What it is expected to cost, where that is known. */
  price?: string
  /** As a task names it. */
  ordered?: TaskModel
}

/** The models that can do an edit, and the one that is asked. */
export function useEditModel(node: DataflowNode, mode: EditMode, before?: TaskModel): EditModel {
  const { models: all, modelDefaults } = useStore(useEditor().catalog.state)
  const [chosen, choose] = useState<Id>()
  const [wantedSize, chooseSize] = useWantedSize(mode, before?.defaultResolution)
  const models = all.filter(
    model =>
      mediaKindOf(model) === 'image' &&
      modelOnCanvas(model) &&
      !isSpecialEditModel(model) &&
      canMake(model, mode),
  )
  const wanted = [chosen, before?.id, modelDefaults.image, node.modelId]
  const model = wanted.map(id => models.find(item => item.id === id)).find(Boolean) ?? models[0]
  const size = pickResolution(model, wantedSize)
  const sizes = model?.resolutions ?? []
  const ordered = model && { ...taskModel(model, size), resolutions: sizes }
  const price = expectedPrice(model, size, mode === 'layers' ? perLayer : '')
  return { models, model, choose, sizes, size, chooseSize, price, ordered }
}
