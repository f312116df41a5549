import { indexOf } from '../flow/graph-index'
import { isImageKind } from '../nodes/kinds'
import { withData } from '../nodes/node-data'
import { busyState } from '../nodes/run-state'
import type { Dataflow, DataflowNode, Id } from '../types'
import { markStale, updateNode } from './edit'

const imageInputs = ['image', 'images', 'source']

/** The node whose prompt a picture comes from; where a text card gives that prompt, the text card. */
export function promptTarget(graph: Dataflow, nodeId: Id): DataflowNode | undefined {
  const index = indexOf(graph)
  const sourcesOf = (id: Id, ports: readonly string[]) =>
    ports
      .flatMap(portId => index.linksInto({ nodeId: id, portId }))
      .flatMap(({ from }) => index.nodes.get(from.nodeId) ?? [])

  const passed = new Set([nodeId])
  for (const id of passed) {
    for (const source of sourcesOf(id, imageInputs)) {
      if (source.prompt !== undefined || isImageKind(source.kind)) {
        const [text] = sourcesOf(source.id, ['prompt'])
        return text?.kind === 'text-display' ? text : source
      }
      passed.add(source.id)
    }
  }
  return undefined
}

/** Writes a prompt into a node. One that waits for a request keeps the state of that request. */
export function writePrompt(graph: Dataflow, nodeId: Id, prompt: string): Dataflow {
  const written = updateNode(graph, nodeId, node => {
    const fields: Partial<DataflowNode> =
      busyState(node, false) === 'no' ? { prompt, status: 'ready', error: undefined } : { prompt }
    return node.kind === 'text-display'
      ? withData(node, { followInput: false }, fields)
      : { ...node, ...fields }
  })
  return written === graph ? graph : markStale(written, nodeId)
}
