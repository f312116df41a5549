import type { ModelEntry } from '../../model/models/catalog'
import type { DataflowNode } from '../../model/types'

/** What every part of a generator's ticket works with. */
export interface PanelProps {
  node: DataflowNode
  /** Undefined for speech, and while no model is offered. */
  model?: ModelEntry
  isEditable: boolean
}
