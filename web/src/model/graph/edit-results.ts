import { type EditMode, type EditTask, type ExpandTask, editTaskOf, taskText } from '../edits/tasks'
import { indexOf } from '../flow/graph-index'
import type { Size } from '../geometry/box'
import { pictureRoom } from '../geometry/cards'
import { clearPlace, placeBeside } from '../geometry/free-spot'
import type { Measures } from '../geometry/items'
import { CanvasLimits, clampPlace } from '../limits'
import { imageDisplaySize, newNode } from '../nodes/kinds'
import { dataNumber, dataText, type NodeData, withData } from '../nodes/node-data'
import { cutText } from '../text'
import type { Dataflow, DataflowNode, Id } from '../types'
import { hasRoomFor, markStale, type NewIds, updateNode } from './edit'
import { createExpandNode, expandSource, pinExpandSource } from './expansions'
import { labelImages } from './results'

const titles: Readonly<Record<EditMode, string>> = {
  annotate: '智能标记',
  erase: '擦除结果',
  layers: '拆分图层',
  'remove-bg': '去背景结果',
}

const layerGap = 112

const labelOf = ({ model }: EditTask) => model.label || model.id

/** Marks a node as the one that waits for the result of a task. */
function waitFor(node: DataflowNode, task: EditTask, sourceNodeId: Id): DataflowNode {
  const data: NodeData = {
    imageEditJob: taskText(task),
    editSourceId: sourceNodeId,
    editOriginalId: task.assetId,
    editModeName: task.mode,
    generationStartedAt: task.startedAt ?? null,
    generationRequestId: task.requestId,
    generationElapsedMs: null,
    localImageTaskMaskAssetId: (task.mode !== 'expand' && task.maskAssetId) || null,
    followInput: false,
  }
  return withData(node, data, { status: 'running', error: undefined })
}

/** Adds the card that waits for an edit, beside its source and clear of what stands there. Throws without room. */
export function createEditResultNode(
  graph: Dataflow,
  sourceNodeId: Id,
  task: Exclude<EditTask, ExpandTask>,
  ids: NewIds,
  measures?: Measures,
): Dataflow {
  const source = indexOf(graph).nodes.get(sourceNodeId)
  if (!source) throw new Error('原图已移除')
  if (!hasRoomFor(graph, { nodes: 1, links: 1 })) throw new Error('画布已满，请先整理节点')
  const at = placeBeside(graph, source, pictureRoom, measures)
  const size = task.mode === 'remove-bg' ? imageDisplaySize(task.width, task.height) : {}
  const blank = newNode('image-display', ids.nodeId, at)
  const placed = { ...blank, ...size, title: titles[task.mode] }
  const link = {
    id: ids.linkId,
    from: { nodeId: source.id, portId: 'output' },
    to: { nodeId: blank.id, portId: 'image' },
  }
  const node = waitFor(placed, task, source.id)
  return { ...graph, nodes: [...graph.nodes, node], links: [...graph.links, link] }
}

/** Makes an expand node wait for its enlarged picture. */
export function beginExpansion(graph: Dataflow, nodeId: Id, task: ExpandTask): Dataflow {
  const sourceId = expandSource(graph, nodeId)?.from.nodeId ?? ''
  const size = { sourceWidth: task.targetWidth, sourceHeight: task.targetHeight }
  const begun = updateNode(graph, nodeId, node => {
    const waiting = withData(waitFor(node, task, sourceId), { expandTask: null })
    return size.sourceWidth && size.sourceHeight ? withData(waiting, size) : waiting
  })
  return pinExpandSource(begun, nodeId, task.assetId)
}

/** Adds an expand node that waits for the same enlargement as `nodeId` once more. Throws without room. */
export function createExpandAgainNode(
  graph: Dataflow,
  nodeId: Id,
  task: ExpandTask,
  ids: NewIds,
  measures?: Measures,
): Dataflow {
  const sourceId = expandSource(graph, nodeId)?.from.nodeId
  if (!sourceId) throw new Error('扩图原图已断开')
  const added = createExpandNode(graph, sourceId, ids, { task, measures })
  if (added === graph) throw new Error('无法新建扩图节点，请检查原图和画布容量')
  return beginExpansion(added, ids.nodeId, task)
}

/** Makes a card forget the order that it waits for. */
export const forgetEdit = (graph: Dataflow, nodeId: Id): Dataflow =>
  updateNode(graph, nodeId, node =>
    node.status === 'ready' || !dataText(node, 'imageEditJob')
      ? node
      : withData(
          node,
          { imageEditJob: null, generationRequestId: null, generationStartedAt: null },
          { status: 'idle', error: undefined },
        ),
  )

/** Whether a node still waits for the result of a task. */
export function awaitsEdit(graph: Dataflow, nodeId: Id, { requestId }: EditTask): boolean {
  const node = indexOf(graph).nodes.get(nodeId)
  return (
    node !== undefined &&
    node.status !== 'ready' &&
    dataText(node, 'generationRequestId') === requestId
  )
}

/**
 * Notes how the waiting for a task stands. When the order is over, the card waits for it no more: it keeps the task only
 * to order the same anew.
 */
export function setEditStatus(
  graph: Dataflow,
  nodeId: Id,
  task: EditTask,
  status: 'running' | 'queued' | 'error',
  now: number,
  { error = '', isOver = false }: { error?: string; isOver?: boolean } = {},
): Dataflow {
  if (!awaitsEdit(graph, nodeId, task)) return graph
  return updateNode(graph, nodeId, node => {
    const text = cutText(error, CanvasLimits.errorLength) || undefined
    if (node.status === status && node.error === text && !isOver) return node
    const generationStartedAt = dataNumber(node, 'generationStartedAt') ?? task.startedAt ?? now
    const took = Math.max(0, now - generationStartedAt)
    const data = {
      generationStartedAt,
      generationElapsedMs: status === 'running' ? null : took,
      ...(isOver && { generationRequestId: null }),
    }
    return withData(node, data, { status, error: text })
  })
}

export interface EditedPicture extends Size {
  assetId: Id
  /** In what it differs from what was ordered, for the user. */
  fault?: string
}

/**
 * Puts the results of a task on the card that waits for them; layers get a card each, in a group. `ids` has one entry
 * for every result. Throws when there are too few results or too little room.
 */
export function deliverEditResult(
  graph: Dataflow,
  nodeId: Id,
  task: EditTask,
  results: readonly EditedPicture[],
  ids: readonly NewIds[],
  groupId: Id,
  now: number | undefined,
  measures?: Measures,
): Dataflow {
  if (!awaitsEdit(graph, nodeId, task)) return graph
  const isLayers = task.mode === 'layers'
  if (results.length < (isLayers ? 2 : 1)) {
    throw new Error(isLayers ? '没有收到独立图层' : '未收到结果')
  }
  const kept = isLayers ? results : results.slice(0, 1)
  const added = kept.length - 1
  const room = { nodes: added, links: added, groups: isLayers ? 1 : 0 }
  if (kept.length > CanvasLimits.nodeImages || !hasRoomFor(graph, room)) {
    throw new Error('画布空间不足，请整理后查询结果')
  }

  const waiting = indexOf(graph).nodes.get(nodeId) as DataflowNode
  const startedAt = dataNumber(waiting, 'generationStartedAt')
  const sizes = kept.map(({ width, height }) => imageDisplaySize(width, height))
  // Layers stay together: where their column does not fit below the waiting card, all of it moves.
  const column = {
    x: waiting.x,
    y: waiting.y,
    width: Math.max(...sizes.map(({ width }) => width)),
    height: sizes.reduce((height, size) => height + size.height + layerGap, 0),
  }
  const others = { ...graph, nodes: graph.nodes.filter(({ id }) => id !== nodeId) }
  let { x, y } = isLayers ? clearPlace(others, column, measures) : waiting
  const cards = kept.map((result, i): DataflowNode => {
    const size = sizes[i]
    const at = clampPlace({ x, y })
    y += size.height + layerGap
    const data: NodeData = {
      sourceWidth: result.width,
      sourceHeight: result.height,
      generationElapsedMs: startedAt && now ? Math.max(0, now - startedAt) : null,
      ...(task.mode === 'expand' && { expandedFromAssetId: task.assetId }),
      ...(i > 0 && { imageEditJob: null, generationRequestId: null, generationStartedAt: null }),
    }
    return withData(waiting, data, {
      ...at,
      ...size,
      id: i === 0 ? nodeId : ids[i].nodeId,
      ...(isLayers && { title: layerName(i) }),
      assetId: result.assetId,
      assetIds: [result.assetId],
      activeIndex: 0,
      imageVersions: [[task.assetId, result.assetId]],
      outputRevision: (waiting.outputRevision ?? 0) + 1,
      status: 'ready',
      error: result.fault,
    })
  })
  const [first, ...more] = cards
  const delivered = {
    ...graph,
    nodes: [...graph.nodes.map(node => (node.id === nodeId ? first : node)), ...more],
  }
  const shown = isLayers
    ? joinLayers(delivered, dataText(waiting, 'editSourceId'), task, cards, ids, groupId)
    : markStale(delivered, nodeId)
  return labelImages(
    shown,
    kept.map(({ assetId }) => assetId),
    labelOf(task),
  )
}

const layerName = (i: number) => (i === 0 ? '底图' : `图层 ${i}`)

/** Groups the cards of layers, wires them to their source and tells the source what it consists of. */
function joinLayers(
  graph: Dataflow,
  sourceId: Id,
  task: Size & { assetId: Id },
  cards: readonly DataflowNode[],
  ids: readonly NewIds[],
  groupId: Id,
): Dataflow {
  const groups = [
    ...(graph.groups ?? []),
    { id: groupId, title: '拆层结果', memberIds: cards.map(({ id }) => id) },
  ]
  const grouped = { ...graph, groups }
  if (!indexOf(graph).nodes.has(sourceId)) return grouped
  const links = cards.slice(1).map((card, i) => ({
    id: ids[i + 1].linkId,
    from: { nodeId: sourceId, portId: 'output' },
    to: { nodeId: card.id, portId: 'image' },
  }))
  const imageLayerStack = {
    sourceAssetId: task.assetId,
    width: task.width,
    height: task.height,
    items: cards.map((card, i) => ({
      id: card.id,
      assetId: card.assetId as Id,
      name: layerName(i),
      visible: true,
      order: i,
      isBackground: i === 0,
    })),
  }
  return updateNode({ ...grouped, links: [...graph.links, ...links] }, sourceId, source =>
    withData(source, { layerGroupId: groupId }, { imageLayerStack }),
  )
}

/** Names the models behind finished edits whose pictures have no such name yet. */
export function backfillEditModelLabels(graph: Dataflow): Dataflow {
  return graph.nodes.reduce((labelled, node) => {
    const task = node.status === 'ready' && editTaskOf(node)
    if (!task) return labelled
    const original = dataText(node, 'editOriginalId')
    const isExpansion =
      node.kind === 'image-expand' && dataText(node, 'expandedFromAssetId') === original
    const pair = node.imageVersions?.find(([before]) => before === original)
    const result = pair?.[1] ?? (isExpansion ? node.assetId : undefined)
    if (!result || labelled.imageModelLabels?.[result]) return labelled
    return labelImages(labelled, [result], labelOf(task))
  }, graph)
}
