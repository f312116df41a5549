import { editTaskOf } from '../../model/edits/tasks'
import type { ModelEntry } from '../../model/models/catalog'
import { pickResolution } from '../../model/models/traits'
import { expectedPrice, perLayer } from '../../model/price'
import type { DataflowNode } from '../../model/types'

/** The words on a button that orders the edit of a card once more, with what that is expected to cost. */
export function repeatLabel(node: DataflowNode, models: readonly ModelEntry[]): string {
  const task = editTaskOf(node)
  const model = models.find(({ id }) => id === task?.model.id)
  const unit = task?.mode === 'layers' ? perLayer : ''
  const size = pickResolution(model, task?.model.defaultResolution)
  const price = task && expectedPrice(model, size, unit)
  return price ? `重新生成 · ${price}` : '重新生成'
}
