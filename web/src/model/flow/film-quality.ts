import type { ModelEntry } from '../models/catalog'
import { takesVideoModes } from '../models/traits'
import { dataText } from '../nodes/node-data'
import type { Dataflow, DataflowNode } from '../types'
import { indexOf } from './graph-index'

/** What makes a film dearer than the model's others, in few words; empty where nothing does. */
export function filmQuality(graph: Dataflow, node: DataflowNode, model: ModelEntry): string {
  if (takesVideoModes(model)) return dataText(node, 'videoQuality')
  const ends = indexOf(graph).linksInto({ nodeId: node.id, portId: 'last-frame' })
  return model.lastFrameMode && ends.length > 0 ? `按 ${model.lastFrameMode} 计价` : ''
}
