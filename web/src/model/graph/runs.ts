import { indexOf } from '../flow/graph-index'
import { runPrompt } from '../flow/run-inputs'
import type { Measures } from '../geometry/items'
import { CanvasLimits } from '../limits'
import { dataNumber, dataText, withData } from '../nodes/node-data'
import { cutText } from '../text'
import type { Dataflow, DataflowNode, Id } from '../types'
import { mapNodes, type NewIds, updateNode } from './edit'
import { deliverResults, reserveResultNode } from './results'

export interface BegunRun {
  requestId: Id
  /** In milliseconds; a resumed run keeps the time of its request. */
  now: number
  modelId?: Id
  modelSeries?: string
  requestFrame?: string
}

/** Marks a node, and the card that will take its images, as running. Throws when the canvas is full. */
export function beginRun(
  graph: Dataflow,
  nodeId: Id,
  run: BegunRun,
  ids: NewIds,
  measures?: Measures,
): Dataflow {
  const { requestId, now, modelId, modelSeries, requestFrame } = run
  const marked = updateNode(graph, nodeId, node => {
    const isResumed = dataText(node, 'requestId') === requestId
    const startedAt = isResumed ? dataNumber(node, 'generationStartedAt') : undefined
    return withData(
      node,
      {
        requestId,
        outcomeUnknown: null,
        generationStartedAt: startedAt ?? now,
        ...(modelSeries !== undefined && { modelSeries }),
        ...(requestFrame !== undefined && { requestFrame }),
      },
      { status: 'running', error: undefined, ...(modelId && { modelId }) },
    )
  })
  return reserveResultNode(marked, nodeId, ids, measures)
}

/** How an order stands when the waiting for it has ended without results. */
export interface OrderEnd {
  /** Empty when it was refused before it was stored. */
  requestId: Id
  /** `queued` when the user has stopped the waiting. */
  status: 'error' | 'queued'
  error: string
  /** Nobody works for it: a new one pays for nothing twice. */
  isOver: boolean
  /** Asking again may never bring an answer. */
  isUnknown?: boolean
  now: number
}

/** Notes how a run ended without results, on its node and on the card that waits for them. */
export function endRun(graph: Dataflow, nodeId: Id, end: OrderEnd): Dataflow {
  const { requestId, isOver, isUnknown = false, now } = end
  const node = indexOf(graph).nodes.get(nodeId)
  // A node that took its results or has gone on to another request is none of this run's business.
  if (!node || dataText(node, 'requestId') !== requestId) return graph
  const outcome = { status: end.status, error: cutText(end.error, CanvasLimits.errorLength) }
  const waits = (item: DataflowNode) =>
    requestId !== '' &&
    item.status !== 'ready' &&
    dataText(item, 'generationRequestId') === requestId
  return mapNodes(graph, item => {
    if (item.id === nodeId) {
      const left = isOver
        ? { requestId: null, requestFrame: null, outcomeUnknown: null }
        : { outcomeUnknown: isUnknown || null }
      return withData(item, left, outcome)
    }
    if (!waits(item)) return item
    const startedAt = dataNumber(item, 'generationStartedAt') ?? now
    return withData(
      item,
      {
        generationElapsedMs: Math.max(0, now - startedAt),
        // Else the next request would find this card taken and make another.
        ...(isOver && { generationRequestId: null }),
      },
      outcome,
    )
  })
}

/** Lets go of a node's request, whatever becomes of it: the next run orders anew. */
export function forgetRequest(graph: Dataflow, nodeId: Id, now: number): Dataflow {
  const node = indexOf(graph).nodes.get(nodeId)
  const requestId = node && dataText(node, 'requestId')
  if (!requestId) return graph
  return endRun(graph, nodeId, { requestId, status: 'error', error: '', isOver: true, now })
}

export interface FinishedRun {
  assetIds: readonly Id[]
  generationId?: Id
  modelLabel: string
  /** The words that the node worked with; others by now put the results out of date. */
  prompt: string
  /** Why some of what was ordered is missing. */
  failure?: string
  /** Missing when nobody knows since when they have been ready. */
  now?: number
}

/** Delivers results and lets go of the request. */
export function finishRun(
  graph: Dataflow,
  nodeId: Id,
  { assetIds, generationId, modelLabel, prompt, failure, now }: FinishedRun,
  ids: NewIds,
  measures?: Measures,
): Dataflow {
  const delivered = deliverResults(graph, nodeId, assetIds, ids, modelLabel, now, measures)
  return updateNode(delivered, nodeId, node =>
    withData(
      node,
      { requestId: null, requestFrame: null, ...(generationId && { generationId }) },
      {
        status: runPrompt(graph, node) === prompt ? node.status : 'stale',
        error: failure && cutText(failure, CanvasLimits.errorLength),
      },
    ),
  )
}
