import { indexOf, linksDownstream, outputsOf } from '../flow/graph-index'
import { CanvasLimits } from '../limits'
import { idFor } from '../new-id'
import { isAiKind } from '../nodes/kinds'
import type { Dataflow, DataflowGroup, DataflowNode, Id } from '../types'

/** Ids for a node that an operation makes and the link that leads to it. */
export interface NewIds {
  nodeId: Id
  linkId: Id
}

/** The ids for a result that needs a card of its own: the same ones in every window that brings it in. */
export function resultIds(graph: Dataflow, requestId: Id, number = 0): NewIds {
  const { nodes, linkIds } = indexOf(graph)
  for (let card = 0; ; card++) {
    const [nodeId, linkId] = ['card', 'link'].map(part => idFor(requestId, number, part, card))
    if (!nodes.has(nodeId) && !linkIds.has(linkId)) return { nodeId, linkId }
  }
}

/** Changes nodes; the same graph comes back when `change` returns every node as it was. */
export function mapNodes(graph: Dataflow, change: (node: DataflowNode) => DataflowNode): Dataflow {
  const nodes = graph.nodes.map(change)
  return nodes.some((node, i) => node !== graph.nodes[i]) ? { ...graph, nodes } : graph
}

export function updateNode(
  graph: Dataflow,
  nodeId: Id,
  change: (node: DataflowNode) => DataflowNode,
): Dataflow {
  return mapNodes(graph, node => (node.id === nodeId ? change(node) : node))
}

export interface Additions {
  nodes?: number
  links?: number
  notes?: number
  groups?: number
}

/** Whether so many more things still fit on the canvas. */
export function hasRoomFor(graph: Dataflow, more: Additions): boolean {
  return (['nodes', 'links', 'notes', 'groups'] as const).every(
    part => !more[part] || (graph[part]?.length ?? 0) + more[part] <= CanvasLimits[part],
  )
}

/** Drops members that no longer exist, and groups left with fewer than two. */
export function repairGroups(graph: Dataflow): Dataflow {
  if (!graph.groups?.length) return graph
  const present = new Set([...graph.nodes, ...(graph.notes ?? [])].map(({ id }) => id))
  const groups = graph.groups
    .map(group => {
      const memberIds = group.memberIds.filter(id => present.has(id))
      return memberIds.length === group.memberIds.length ? group : { ...group, memberIds }
    })
    .filter(group => group.memberIds.length >= 2)
  return sameGroups(groups, graph.groups) ? graph : { ...graph, groups }
}

const sameGroups = (a: DataflowGroup[], b: DataflowGroup[]) =>
  a.length === b.length && a.every((group, i) => group === b[i])

/** Marks the AI nodes that work with what these nodes give, or with one output of a single node. */
export function markStale(graph: Dataflow, from: Id | ReadonlySet<Id>, portId?: string): Dataflow {
  const index = indexOf(graph)
  const starts = typeof from === 'string' ? new Set([from]) : from
  const outputs = graph.nodes
    .filter(({ id }) => starts.has(id))
    .flatMap(outputsOf)
    .filter(output => !portId || output.portId === portId)
  const reached = new Set<Id>()
  for (const link of linksDownstream(index, outputs)) reached.add(link.to.nodeId)
  return mapNodes(graph, node => {
    const isFinal = node.status === 'running' || node.status === 'stale'
    if (isFinal || starts.has(node.id) || !reached.has(node.id) || !isAiKind(node.kind)) return node
    return { ...node, status: 'stale' }
  })
}
