import { indexOf } from '../flow/graph-index'
import { activeIndexIn, mainLinks, ownAssets, portValue, shownAssets } from '../flow/values'
import { isDisplayKind, mainInputs } from '../nodes/kinds'
import { dataText, withData } from '../nodes/node-data'
import type { Dataflow, DataflowLink, DataflowNode, Id } from '../types'
import { mapNodes, markStale, updateNode } from './edit'

/** What a display node shows, as content of its own. Nothing arriving leaves it as it is. */
export function shownContent(graph: Dataflow, node: DataflowNode): Partial<DataflowNode> {
  if (node.kind === 'text-display') {
    const text = portValue(graph, node.id, 'output').text
    return text ? { prompt: text } : {}
  }
  const shown = shownAssets(graph, node)
  if (shown.length === 0) return {}
  const content: Partial<DataflowNode> = {
    assetId: shown[0],
    assetIds: shown,
    activeIndex: activeIndexIn(node, shown),
  }
  if (node.kind === 'audio-display') {
    content.audioEdit = portValue(graph, node.id, 'output').audioEdit
  }
  return content
}

/** A display node that no longer follows its input and keeps what it showed. */
export function detached(graph: Dataflow, node: DataflowNode): DataflowNode {
  return withData(
    node,
    { followInput: false },
    {
      ...shownContent(graph, node),
      sourceNodeId: undefined,
      status: dataText(node, 'generationRequestId') ? node.status : 'ready',
    },
  )
}

/** Display nodes that lose an input keep what they showed. */
export function removeLinks(graph: Dataflow, ids: Iterable<Id>): Dataflow {
  const removed = new Set(ids)
  const links = graph.links.filter(({ id }) => !removed.has(id))
  if (links.length === graph.links.length) return graph
  const index = indexOf(graph)
  const losesInput = (node: DataflowNode) =>
    isDisplayKind(node.kind) && mainLinks(index, node).some(({ id }) => removed.has(id))
  const nodes = graph.nodes.map(node => (losesInput(node) ? detached(graph, node) : node))
  return { ...graph, nodes, links }
}

const hasContent = (node: DataflowNode) =>
  node.kind === 'text-display' ? Boolean(node.prompt) : ownAssets(node).length > 0

/** Lets display nodes without content take what arrives at their input. */
export function followInputs(graph: Dataflow): Dataflow {
  const index = indexOf(graph)
  return mapNodes(graph, node => {
    if (!isDisplayKind(node.kind) || hasContent(node) || node.data?.followInput === false) {
      return node
    }
    if (mainLinks(index, node).length === 0) return node
    const content = shownContent(graph, node)
    if (Object.keys(content).length === 0) return node
    return withData(node, { followInput: true }, content)
  })
}

/**
 * Adds a link that has passed its check, in place of those it pushes out. A display node entered
 * through its main input follows it from now on.
 */
export function connect(graph: Dataflow, link: DataflowLink, replaces: Id[] = []): Dataflow {
  const free = removeLinks(graph, replaces)
  const linked = updateNode({ ...free, links: [...free.links, link] }, link.to.nodeId, node =>
    isDisplayKind(node.kind) && mainInputs[node.kind].includes(link.to.portId)
      ? withData(node, { followInput: true })
      : node,
  )
  return markStale(followInputs(linked), link.to.nodeId)
}

/** The ids of links that lead from these nodes to others. */
export function linksOutOf(graph: Dataflow, nodeIds: ReadonlySet<Id>): Id[] {
  return graph.links
    .filter(({ from, to }) => nodeIds.has(from.nodeId) && !nodeIds.has(to.nodeId))
    .map(({ id }) => id)
}
