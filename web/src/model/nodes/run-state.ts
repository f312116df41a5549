import { ownAssets } from '../flow/values'
import type { DataflowNode } from '../types'
import { shownStatus, statusLabels } from './kinds'
import { dataText } from './node-data'

/** The `data` keys of a paid request under way. A pasted copy has none. */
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

export const unfinishedStatus = new Set(['running', 'queued', 'error'])

/**
 * Whether a card still waits for an edit. Finished ones keep the job that they came from; one without a picture has lost
 * it to an undo of an older version, and can be asked for it. An expansion without a result is edited further.
 */
export function hasUnfinishedJob(node: DataflowNode): boolean {
  if (dataText(node, 'imageEditJob') === '') return false
  const isEmpty = node.kind === 'image-display' && ownAssets(node).length === 0
  return isEmpty || unfinishedStatus.has(node.status ?? '')
}

/** A paid order is known by what its node has stored; without it nobody can ask for the result. */
export function hasRequest(node: DataflowNode): boolean {
  const holdsOrder = (
    ['requestId', 'expandTask', 'localImageTask', 'transcriptOrder'] as const
  ).some(key => dataText(node, key) !== '')
  // A card whose order is over keeps the job only to order it again.
  const isAwaited = dataText(node, 'generationRequestId') !== ''
  return holdsOrder || (isAwaited && hasUnfinishedJob(node))
}

/**
 * Whether the order of a card has brought nothing yet, and nobody knows that it has failed. Orders of a canvas that was
 * left stay marked as running.
 */
export function lacksResult(node: DataflowNode): boolean {
  const isKept = hasRequest(node) || dataText(node, 'generationRequestId') !== ''
  return node.status === 'running' || (node.status === 'error' && isKept)
}

/** How a card stands, in words. */
export const statusLabel = (node: DataflowNode, isRunning = false): string =>
  !isRunning && lacksResult(node) ? '还没有结果' : statusLabels[shownStatus(node, isRunning)]

const workKeys = [
  'requestId',
  'generationId',
  'generationRequestId',
  'imageEditJob',
  'expandTask',
  'localImageTask',
  'localImagePreview',
  'transcriptOrder',
] as const

const heldIds = (node: DataflowNode) => [
  ...ownAssets(node),
  ...(node.messages ?? []).map(({ id }) => id),
]

/**
 * Whether a node has got a request, or a result, since it was as `before`. What a card only takes from its input is none
 * of its own.
 */
export function hasWorkedSince(node: DataflowNode, before: DataflowNode): boolean {
  if (node === before) return false
  const isNew = (key: (typeof workKeys)[number]) => {
    const value = dataText(node, key)
    return value !== '' && value !== dataText(before, key)
  }
  if (workKeys.some(isNew)) return true
  if (node.data?.followInput === true) return false
  const known = new Set(heldIds(before))
  const isWritten = (['prompt', 'transcript'] as const).some(
    key => node[key] && node[key] !== before[key],
  )
  return isWritten || heldIds(node).some(id => !known.has(id))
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
