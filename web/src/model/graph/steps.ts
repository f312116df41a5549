import { indexOf } from '../flow/graph-index'
import { activeIndexIn, ownAssets } from '../flow/values'
import { dataText, withData } from '../nodes/node-data'
import { hasRequest, hasWorkedSince, withoutRunState } from '../nodes/run-state'
import { reuseEqual } from '../reuse'
import type { Dataflow, DataflowLink, DataflowNode, Id } from '../types'
import { repairGroups } from './edit'
import { usedAssetIds } from './versions'

/**
 * What the user did at once, as the canvas before and after it. Only the difference between the two counts: results,
 * requests and drafts that came meanwhile stay when the step is taken back.
 */
export interface Step {
  before: Dataflow
  after: Dataflow
}

type Merge<T> = (now: T, from: T, to: T) => T

const isEqual = (a: unknown, b: unknown) => reuseEqual(a, b) === a

/** Parts of a list are told apart by their id; texts, such as the ids of pictures, by themselves. */
const keyOf = (part: unknown): unknown =>
  typeof part === 'object' && part !== null ? (part as { id?: unknown }).id : part

const isList = (value: unknown): value is unknown[] | undefined =>
  value === undefined || (Array.isArray(value) && value.every(part => keyOf(part) !== undefined))

/** One value after the change from `from` to `to`. Whatever else has changed it since is the newer word. */
function mergeValue(now: unknown, from: unknown, to: unknown): unknown {
  if (isEqual(now, from)) return to
  return isList(now) && isList(from) && isList(to) ? mergeList(now, from, to) : now
}

function mergeFields<T extends object>(now: T, from: T, to: T): T {
  const changes: Partial<T> = {}
  for (const key of Object.keys({ ...from, ...to }) as (keyof T)[]) {
    if (isEqual(from[key], to[key])) continue
    changes[key] = mergeValue(now[key], from[key], to[key]) as T[keyof T]
  }
  return { ...now, ...changes }
}

function mergePart<T>(now: T, from: T, to: T): T {
  const isObject = typeof now === 'object' && now !== null
  return isObject ? (mergeFields(now, from as object, to as object) as T) : now
}

interface ListRules<T> {
  merge?: Merge<T>
  /** Whether a part that the step brought must stay, as it is now. */
  stays?(now: T, from: T): boolean
}

function mergeList<T>(
  now: readonly T[] = [],
  from: readonly T[] = [],
  to: readonly T[] = [],
  { merge = mergePart, stays = () => false }: ListRules<T> = {},
): T[] {
  const byKey = (list: readonly T[]) => new Map(list.map(part => [keyOf(part), part]))
  const [present, old, wanted] = [now, from, to].map(byKey)
  const merged = (part: T): T[] => {
    const key = keyOf(part)
    const [current, before] = [present.get(key), old.get(key)]
    const isChanged = before === undefined || !isEqual(before, part)
    // What is gone, although the step only changed it, is needed to take the change back.
    if (current === undefined) return isChanged ? [part] : []
    return [before !== undefined && isChanged ? merge(current, before, part) : current]
  }
  const result = to.flatMap(merged)
  // Everything else keeps its place behind what it lies behind now.
  let last: unknown
  for (const part of now) {
    const key = keyOf(part)
    if (!wanted.has(key)) {
      const before = old.get(key)
      if (before !== undefined && !stays(part, before)) continue
      result.splice(result.findIndex(item => keyOf(item) === last) + 1, 0, part)
    }
    last = key
  }
  return result
}

function mergeNode(now: DataflowNode, from: DataflowNode, to: DataflowNode): DataflowNode {
  const merged = mergeFields(now, from, to)
  const data = isEqual(from.data, to.data)
    ? now.data
    : mergeFields({ ...now.data }, { ...from.data }, { ...to.data })
  // How a run ended is told by the last one.
  const { status, error } = hasWorkedSince(now, from) ? now : merged
  return withTopPicture({ ...merged, data, status, error }, now, from, to)
}

/** Keeps the picture on top where pictures came and went. */
function withTopPicture(
  merged: DataflowNode,
  now: DataflowNode,
  from: DataflowNode,
  to: DataflowNode,
): DataflowNode {
  const all = ownAssets(merged)
  const isMixed = ![now, to].some(node => isEqual(ownAssets(node), all))
  if (!isMixed) return merged
  const topOf = (node: DataflowNode) => ownAssets(node)[activeIndexIn(node, ownAssets(node))]
  const top = topOf(now) === topOf(from) ? topOf(to) : topOf(now)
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

/** The canvas of now after the change from `before` to `after`, whatever else has changed since. */
export function withChange(now: Dataflow, { before: from, after: to }: Step): Dataflow {
  const index = indexOf(now)
  const [old, wanted] = [from, to].map(graph => indexOf(graph).nodes)
  const isDeleted = (node: DataflowNode) => {
    const before = old.get(node.id)
    const isChosen = before !== undefined && !wanted.has(node.id)
    return isChosen && !hasWorkedSince(node, before) && !feedsOrder(node)
  }
  const feedsOrder = ({ id }: DataflowNode): boolean =>
    now.links.some(link => {
      const target = link.from.nodeId === id && index.nodes.get(link.to.nodeId)
      return target && hasRequest(target) && !isDeleted(target)
    })
  const staying = new Set<Id>()
  const merged = mergeList(now.nodes, from.nodes, to.nodes, {
    merge: mergeNode,
    stays(node, before) {
      // Paid work goes only when the user deletes it, and an order under way needs what it is made of.
      const stays = hasWorkedSince(node, before) || feedsOrder(node)
      if (stays) staying.add(node.id)
      return stays
    },
  })
  const ordered = new Set(merged.map(node => dataText(node, 'requestId')))
  const nodes = merged.map(node => (index.nodes.has(node.id) ? node : settled(node, ordered)))
  const present = new Set(nodes.map(({ id }) => id))
  const hasEnds = (link: DataflowLink) =>
    present.has(link.from.nodeId) && present.has(link.to.nodeId)
  const links = mergeList(now.links, from.links, to.links, {
    stays: link => staying.has(link.from.nodeId) || staying.has(link.to.nodeId),
  }).filter(hasEnds)
  const graph: Dataflow = {
    ...mergeFields(now, from, to),
    nodes,
    links,
    // A conversation is no step.
    assistant: now.assistant,
    imageModelLabels: now.imageModelLabels,
  }
  return reuseEqual(now, repairGroups(withLabels(graph, to)))
}

/** The names of models; those of pictures that come back may have been forgotten meanwhile. */
function withLabels(graph: Dataflow, { imageModelLabels = {} }: Dataflow): Dataflow {
  const known = graph.imageModelLabels ?? {}
  const used = usedAssetIds(graph)
  const forgotten = Object.entries(imageModelLabels).filter(([id]) => used.has(id) && !known[id])
  if (forgotten.length === 0) return graph
  return { ...graph, imageModelLabels: { ...known, ...Object.fromEntries(forgotten) } }
}
