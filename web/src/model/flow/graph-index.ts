import { portsOf } from '../nodes/kinds'
import type { Dataflow, DataflowLink, DataflowNode, Id, PortRef } from '../types'

type LinksByNode = Map<Id, DataflowLink[]>

function put(links: LinksByNode, nodeId: Id, link: DataflowLink) {
  const present = links.get(nodeId)
  if (present) present.push(link)
  else links.set(nodeId, [link])
}

/** A graph's nodes by id, and its links by their ends, in link order. */
export class GraphIndex {
  readonly nodes: ReadonlyMap<Id, DataflowNode>
  readonly linkIds = new Set<Id>()
  private readonly into: LinksByNode = new Map()
  private readonly from: LinksByNode = new Map()

  constructor(nodes: readonly DataflowNode[], links: readonly DataflowLink[]) {
    this.nodes = new Map(nodes.map(node => [node.id, node]))
    for (const link of links) this.add(link)
  }

  /** For an index of one's own only, never for one that `indexOf` gave. */
  add(link: DataflowLink) {
    this.linkIds.add(link.id)
    put(this.into, link.to.nodeId, link)
    put(this.from, link.from.nodeId, link)
  }

  linksInto({ nodeId, portId }: PortRef): DataflowLink[] {
    return this.into.get(nodeId)?.filter(({ to }) => to.portId === portId) ?? []
  }

  linksFrom({ nodeId, portId }: PortRef): DataflowLink[] {
    return this.from.get(nodeId)?.filter(({ from }) => from.portId === portId) ?? []
  }
}

const known = new WeakMap<Dataflow, GraphIndex>()

/** Built once for each graph object, which holds because graphs are never changed in place. */
export function indexOf(graph: Dataflow): GraphIndex {
  const present = known.get(graph)
  if (present) return present
  const index = new GraphIndex(graph.nodes, graph.links)
  known.set(graph, index)
  return index
}

/** The outputs of a node that depend on one of its inputs. */
export function outputsFedBy(node: DataflowNode, inputId: string): readonly PortRef[] {
  // A crop can be edited and pasted back into the node it came from.
  if (node.kind === 'image-local-edit' && inputId === 'edited') {
    return [{ nodeId: node.id, portId: 'output' }]
  }
  return outputsOf(node)
}

const knownOutputs = new WeakMap<DataflowNode, PortRef[]>()

export function outputsOf(node: DataflowNode): readonly PortRef[] {
  const present = knownOutputs.get(node)
  if (present) return present
  const outputs = portsOf(node)
    .filter(port => port.direction === 'output')
    .map(port => ({ nodeId: node.id, portId: port.id }))
  knownOutputs.set(node, outputs)
  return outputs
}

/** The links that carry on from these outputs, near ones first, each once. */
export function* linksDownstream(
  index: GraphIndex,
  outputs: readonly PortRef[],
): Generator<DataflowLink> {
  const waiting = [...outputs]
  const entered = new Set<string>()
  for (const output of waiting) {
    for (const link of index.linksFrom(output)) {
      yield link
      const input = `${link.to.nodeId} ${link.to.portId}`
      const node = index.nodes.get(link.to.nodeId)
      if (!node || entered.has(input)) continue
      entered.add(input)
      waiting.push(...outputsFedBy(node, link.to.portId))
    }
  }
}
