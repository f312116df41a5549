import { ownAssets } from '../flow/values'
import type { Dataflow, DataflowNode } from '../types'
import { dataText, type NodeData, type NodeDataKey, withData } from './node-data'

/** The `data` keys of a paid request under way. Undo leaves them alone, a pasted copy has none. */
export const runStateKeys = [
  'requestId',
  'outcomeUnknown',
  'requestFrame',
  'generationId',
  'generationRequestId',
  'generationStartedAt',
  'generationResultNodeId',
  'imageEditJob',
  'expandTask',
  'localImageTask',
  'localImageTaskMaskAssetId',
  'transcriptOrder',
] as const

/** Paid results that wait on their node until the user adopts them. */
const waitingResultKeys = [
  'localImagePreview',
  'localImagePreviewAssetId',
  'localImagePreviewMaskAssetId',
  'localImageResultNodeId',
] as const

const unfinishedStatus = new Set(['running', 'queued', 'error'])

/** A paid order is known by what its node has stored; without it nobody can ask for the result. */
function hasRequest(node: DataflowNode): boolean {
  const holdsOrder = (
    ['requestId', 'expandTask', 'localImageTask', 'transcriptOrder'] as const
  ).some(key => dataText(node, key) !== '')
  // Finished results keep the job that they came from, and cards whose order is over the one to order again.
  const isUnfinishedJob =
    dataText(node, 'imageEditJob') !== '' &&
    dataText(node, 'generationRequestId') !== '' &&
    unfinishedStatus.has(node.status ?? '')
  return holdsOrder || isUnfinishedJob
}

function hasRun(node: DataflowNode): boolean {
  return unfinishedStatus.has(node.status ?? '') || hasRequest(node)
}

function keptInNode(restored: DataflowNode, current: DataflowNode): DataflowNode {
  if (restored === current) return restored
  const changes: NodeData = {}
  const keep = <Key extends NodeDataKey>(key: Key, value: NodeData[Key]) => {
    if (value !== (restored.data?.[key] ?? null)) changes[key] = value
  }
  // A card whose results were taken back does not wait for them.
  const isTakenBack = !hasRun(current) && ownAssets(restored).length === 0
  for (const key of runStateKeys) {
    const forgotten = isTakenBack && key === 'generationStartedAt'
    keep(key, forgotten ? null : (current.data?.[key] ?? null))
  }
  for (const key of waitingResultKeys) {
    keep(key, current.data?.[key] ?? restored.data?.[key] ?? null)
  }

  const fields: Partial<DataflowNode> = {
    imageLayerStack: current.imageLayerStack ?? restored.imageLayerStack,
    imageWorkbenchPreview: current.imageWorkbenchPreview ?? restored.imageWorkbenchPreview,
  }
  if (hasRun(restored) || hasRun(current)) {
    const isEmptied = ownAssets(restored).length === 0 && ownAssets(current).length > 0
    fields.status = isEmptied && current.status === 'ready' ? 'idle' : current.status
    fields.error = current.error
  }
  const sameFields = Object.entries(fields).every(
    ([key, value]) => value === restored[key as keyof DataflowNode],
  )
  if (Object.keys(changes).length > 0) return withData(restored, changes, fields)
  return sameFields ? restored : { ...restored, ...fields }
}

/** `graph` with those nodes of `current` that hold a request and would be gone, and their wires. */
function withOrderedNodes(graph: Dataflow, current: Dataflow): Dataflow {
  const ids = new Set(graph.nodes.map(({ id }) => id))
  const ordered = current.nodes.filter(node => !ids.has(node.id) && hasRequest(node))
  if (ordered.length === 0) return graph
  const kept = new Set(ordered.map(({ id }) => id))
  const all = new Set([...ids, ...kept])
  const links = current.links.filter(
    ({ from, to }) =>
      (kept.has(from.nodeId) || kept.has(to.nodeId)) && all.has(from.nodeId) && all.has(to.nodeId),
  )
  return { ...graph, nodes: [...graph.nodes, ...ordered], links: [...graph.links, ...links] }
}

/**
 * An earlier graph for undo and redo, with the runs and the conversation as they stand now. Without
 * this an undo during a run would forget the request, and the next run would pay again.
 */
export function keepRunState(restored: Dataflow, current: Dataflow): Dataflow {
  const present = new Map(current.nodes.map(node => [node.id, node]))
  const nodes = restored.nodes.map(node => {
    const now = present.get(node.id)
    return now ? keptInNode(node, now) : node
  })
  const same = nodes.every((node, i) => node === restored.nodes[i])
  const isUnchanged = same && restored.assistant === current.assistant
  const graph = isUnchanged ? restored : { ...restored, nodes, assistant: current.assistant }
  return withOrderedNodes(graph, current)
}

/** A copy of a node, without the work that still runs for the original. */
export function withoutRunState(node: DataflowNode): DataflowNode {
  const dropped: readonly string[] = [
    ...runStateKeys,
    'localImageResultNodeId',
    'localImagePendingAdoption',
  ]
  const data =
    node.data &&
    Object.fromEntries(Object.entries(node.data).filter(([key]) => !dropped.includes(key)))
  const copy = data ? { ...node, data } : node
  if (!unfinishedStatus.has(node.status ?? '')) return copy
  return { ...copy, status: ownAssets(node).length > 0 ? 'ready' : 'idle', error: undefined }
}

/**
 * Whether a node is at work: this window waits for something, or an order is stored for which nobody waits, whose
 * result can still be asked for.
 */
export type Busy = 'no' | 'waiting' | 'ordered'

export function busyState(node: DataflowNode, isWaiting: boolean): Busy {
  if (isWaiting) return 'waiting'
  return hasRequest(node) ? 'ordered' : 'no'
}
