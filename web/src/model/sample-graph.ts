/** Small graphs for the tests of this folder. */
import { newNode } from './nodes/kinds'
import type { Dataflow, DataflowLink, DataflowNode, NodeKind } from './types'

export function node(id: string, kind: NodeKind, fields: Partial<DataflowNode> = {}): DataflowNode {
  return { ...newNode(kind, id, { x: 0, y: 0 }), ...fields }
}

/** `link('a.output', 'b.image')`; its id is both ends joined. */
export function link(from: string, to: string, fields: Partial<DataflowLink> = {}): DataflowLink {
  const port = (text: string) => {
    const [nodeId, portId] = text.split('.')
    return { nodeId, portId }
  }
  return { id: `${from}>${to}`, from: port(from), to: port(to), ...fields }
}

export function graphOf(
  nodes: DataflowNode[],
  links: (DataflowLink | [string, string])[] = [],
  rest: Partial<Dataflow> = {},
): Dataflow {
  return { nodes, links: links.map(l => (Array.isArray(l) ? link(...l) : l)), ...rest }
}

export function nodeOf(graph: Dataflow, id: string): DataflowNode {
  const found = graph.nodes.find(item => item.id === id)
  if (!found) throw new Error(`no node ${id}`)
  return found
}
