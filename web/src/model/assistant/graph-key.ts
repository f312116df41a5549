import { indexOf } from '../flow/graph-index'
import { isAiKind, isDisplayKind } from '../nodes/kinds'
import { dataText, withData } from '../nodes/node-data'
import { runStateKeys, unfinishedStatus } from '../nodes/run-state'
import type { Dataflow, DataflowNode, Id } from '../types'
import type { WorkflowReply } from './reply'

/** Labels that a model has given to marks come while the user goes on; they change nothing. */
function withoutAutomaticLabels(node: DataflowNode): DataflowNode {
  const stored = dataText(node, 'localImageMarks')
  if (!stored) return node
  try {
    const marks = JSON.parse(stored).map(
      ({ label, autoLabel, ...mark }: Record<string, unknown>) =>
        autoLabel || !label ? mark : { ...mark, label },
    )
    return withData(node, { localImageMarks: JSON.stringify(marks) })
  } catch {
    return node
  }
}

/** The nodes that a plan changes, runs or points at, the one whose marks it was made for, and all that those work with. */
export function plannedNodes(
  graph: Dataflow,
  reply: WorkflowReply,
  markedId?: Id,
): ReadonlySet<Id> {
  const { nodes, links, run, crops, comparisons, deleteNodes, groups } = reply
  const named = new Set([
    ...(markedId ? [markedId] : []),
    ...nodes.map(({ id }) => id),
    ...links.flatMap(({ from, to }) => [from.nodeId, to.nodeId]),
    ...run,
    ...crops.map(({ sourceNodeId }) => sourceNodeId),
    ...comparisons.flatMap(({ sourceNodeId, resultNodeId }) => [sourceNodeId, resultNodeId]),
    ...deleteNodes,
    ...groups.flatMap(group => (group.action === 'upsert' ? group.memberIds : [])),
  ])
  const present = indexOf(graph)
  // A set also gives what is added on the way.
  for (const id of named) {
    if (!present.nodes.has(id)) continue
    for (const { from, to } of graph.links) if (to.nodeId === id) named.add(from.nodeId)
  }
  return named
}

const writtenByRuns: ReadonlySet<string> = new Set([
  ...runStateKeys,
  'modelSeries',
  'generationElapsedMs',
  'followInput',
  'sourceWidth',
  'sourceHeight',
  'localImageResultNodeId',
  'localImagePendingAdoption',
  'localImagePreview',
  'editSourceId',
  'editOriginalId',
  'editModeName',
  'expandedFromAssetId',
  'localEditResults',
  'localEditStitchedSourceAssetId',
  'localEditStitchedEditedAssetId',
  'localEditStitchedRectKey',
  'localEditStitchedFeatherPercent',
  'layerGroupId',
])

/** What decides what a plan does with a node. That it works with something newer by now is told by what feeds it. */
function withoutPlace(node: DataflowNode): object {
  const { x, y, width, height, messages, activeIndex = 0, status = '', ...rest } = node
  return { ...rest, activeIndex, status: unfinishedStatus.has(status) ? status : undefined }
}

/** A node as the user has made it, without what runs write into it by themselves, such as the model that was the default. */
function withoutResults(node: DataflowNode): object {
  const { id, kind, title, referenceAssetIds, data = {} } = node
  const prompt = kind === 'image-prompt-extract' ? undefined : node.prompt
  const chosen = Object.entries(data).filter(([key]) => !writtenByRuns.has(key))
  return { id, kind, title, prompt, referenceAssetIds, data: Object.fromEntries(chosen) }
}

/** Cards that show the results of runs, or are to show them. */
function resultCards(graph: Dataflow): DataflowNode[] {
  const { nodes } = indexOf(graph)
  const isMaker = (id: Id) => isAiKind(nodes.get(id)?.kind ?? '')
  const fed = new Set(
    graph.links.filter(({ from }) => isMaker(from.nodeId)).map(({ to }) => to.nodeId),
  )
  const isResult = (node: DataflowNode) =>
    fed.has(node.id) ||
    node.sourceNodeId ||
    dataText(node, 'generationRequestId') ||
    dataText(node, 'imageEditJob') ||
    dataText(node, 'editSourceId')
  return graph.nodes.filter(node => isDisplayKind(node.kind) && isResult(node))
}

const keys = new WeakMap<Dataflow, { nodeIds: ReadonlySet<Id>; key: string }>()

/**
 * Equal for two graphs on which a plan that works with `nodeIds` does the same. Where things lie, what was said, and
 * what arrived at other nodes does not matter.
 */
export function graphKey(graph: Dataflow, nodeIds: ReadonlySet<Id>): string {
  const known = keys.get(graph)
  if (known?.nodeIds === nodeIds) return known.key
  const { notes, wireStyle = 'bezier' } = graph
  const results = resultCards(graph).map(({ id }) => id)
  const left = new Set(results.filter(id => !nodeIds.has(id)))
  // An order waits for the region that is being put into its picture.
  const isWhole = ({ id, kind }: DataflowNode) => nodeIds.has(id) && kind !== 'image-local-edit'
  const nodes = graph.nodes
    .filter(({ id }) => !left.has(id))
    .map(withoutAutomaticLabels)
    .map(node => (isWhole(node) ? withoutPlace(node) : withoutResults(node)))
  const links = graph.links.filter(({ from, to }) => !left.has(from.nodeId) && !left.has(to.nodeId))
  // Layers come as a group of their own.
  const groups = graph.groups?.filter(({ memberIds }) => !memberIds.every(id => left.has(id)))
  const key = JSON.stringify({ nodes, links, notes, groups: groups ?? [], wireStyle })
  keys.set(graph, { nodeIds, key })
  return key
}
