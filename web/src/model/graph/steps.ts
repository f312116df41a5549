import { indexOf } from '../flow/graph-index'
import { activeIndexIn, ownAssets } from '../flow/values'
import { dataText, withData } from '../nodes/node-data'
import { hasRequest, hasWorkedSince, withoutRunState } from '../nodes/run-state'
import { reuseEqual } from '../reuse'
import type { Dataflow, DataflowLink, DataflowNode, Id } from '../types'
import { repairGroups } from './edit'
import { isEqual, mergeFields, mergeList } from './merge'
import { usedAssetIds } from './versions'

/**
 * What the user did at once, as the canvas before and after it. Only the difference between the two counts: results,
 * requests and drafts that came meanwhile stay when the step is taken back.
 */
export interface Step {
  before: Dataflow
  after: Dataflow
  /** A stop without a change: this card has ordered something. */
  ranId?: Id
}

/** The canvas of now after the change from `before` to `after`, whatever else has changed since. */
export function withChange(now: Dataflow, { before, after }: Step): Dataflow {
  const staying = stayingNodes(now, before, after)
  const merged = mergeList(now.nodes, before.nodes, after.nodes, {
    merge: mergeNode,
    stays: ({ id }) => staying.has(id),
  })
  const links = mergeList(now.links, before.links, after.links, {
    stays: ({ from, to }) => staying.has(from.nodeId) || staying.has(to.nodeId),
  })

  const ordered = new Set(merged.map(node => dataText(node, 'requestId')))
  const { nodes: present } = indexOf(now)
  const nodes = merged.map(node => (present.has(node.id) ? node : settled(node, ordered)))
  const ids = new Set(nodes.map(({ id }) => id))
  const hasEnds = ({ from, to }: DataflowLink) => ids.has(from.nodeId) && ids.has(to.nodeId)
  const graph: Dataflow = {
    ...mergeFields(now, before, after),
    nodes,
    links: links.filter(hasEnds),
    // A conversation is no step.
    assistant: now.assistant,
    imageModelLabels: now.imageModelLabels,
  }
  return reuseEqual(now, repairGroups(withLabels(graph, after)))
}

/**
 * The cards that stay although the change takes them away: paid work goes only when the user deletes it, and an order under
 * way needs what it is made of.
 */
function stayingNodes(now: Dataflow, before: Dataflow, after: Dataflow): Set<Id> {
  const [old, wanted] = [before, after].map(graph => indexOf(graph).nodes)
  const staying = new Set<Id>()
  const leaving = new Map<Id, DataflowNode>()
  for (const node of now.nodes) {
    const was = old.get(node.id)
    if (!was || wanted.has(node.id)) continue
    if (hasWorkedSince(node, was)) staying.add(node.id)
    else leaving.set(node.id, node)
  }
  // Grows by the orders that only stay because another one is made of them.
  const orders = now.nodes.filter(node => hasRequest(node) && !leaving.has(node.id))
  for (const order of orders) {
    for (const { from, to } of now.links) {
      const source = to.nodeId === order.id && leaving.get(from.nodeId)
      if (!source || staying.has(source.id)) continue
      staying.add(source.id)
      if (hasRequest(source)) orders.push(source)
    }
  }
  return staying
}

/** Whether something stays of a step although it was taken back: cards with paid work, or their sources. */
export function leavesCards(now: Dataflow, { before, after, ranId = '' }: Step): boolean {
  const [old, present] = [before, now].map(graph => indexOf(graph).nodes)
  return present.has(ranId) || after.nodes.some(({ id }) => !old.has(id) && present.has(id))
}

function mergeNode(now: DataflowNode, before: DataflowNode, after: DataflowNode): DataflowNode {
  const merged = mergeFields(now, before, after)
  const data = isEqual(before.data, after.data)
    ? now.data
    : mergeFields({ ...now.data }, { ...before.data }, { ...after.data })
  // How a run ended is told by the last one.
  const { status, error } = hasWorkedSince(now, before) ? now : merged
  const node = withTopPicture({ ...merged, data, status, error }, now, before, after)
  // The frame of a film comes back only together with that film.
  return topOf(node) === topOf(after) ? node : { ...node, frameAssetId: now.frameAssetId }
}

const topOf = (node: DataflowNode) => ownAssets(node)[activeIndexIn(node, ownAssets(node))]

/** Keeps the picture on top where pictures came and went. */
function withTopPicture(
  merged: DataflowNode,
  now: DataflowNode,
  before: DataflowNode,
  after: DataflowNode,
): DataflowNode {
  const all = ownAssets(merged)
  const isMixed = ![now, after].some(node => isEqual(ownAssets(node), all))
  if (!isMixed) return merged
  const top = topOf(now) === topOf(before) ? topOf(after) : topOf(now)
  return { ...merged, assetId: all[0], activeIndex: Math.max(0, all.indexOf(top)) }
}

/** A card that comes back and waits for results which were delivered elsewhere shows what arrives at its input. */
function settled(node: DataflowNode, ordered: ReadonlySet<string>): DataflowNode {
  const awaited = dataText(node, 'generationRequestId')
  const isWaiting = node.status === 'running' || node.status === 'queued'
  const isPreview = node.data?.localImagePendingAdoption === true
  if (!isWaiting || !awaited || ordered.has(awaited) || hasRequest(node) || isPreview) return node
  const followInput = ownAssets(node).length === 0
  return withData(withoutRunState(node), { followInput })
}

/** The names of models; those of pictures that come back may have been forgotten meanwhile. */
function withLabels(graph: Dataflow, { imageModelLabels = {} }: Dataflow): Dataflow {
  const known = graph.imageModelLabels ?? {}
  const used = usedAssetIds(graph)
  const forgotten = Object.entries(imageModelLabels).filter(([id]) => used.has(id) && !known[id])
  if (forgotten.length === 0) return graph
  return { ...graph, imageModelLabels: { ...known, ...Object.fromEntries(forgotten) } }
}
