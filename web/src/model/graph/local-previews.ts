import type { LocalPreview } from '../edits/local-image'
import { type ImageEditTask, taskText } from '../edits/tasks'
import { indexOf } from '../flow/graph-index'
import type { Size } from '../geometry/box'
import { pictureRoom } from '../geometry/cards'
import { placeBeside } from '../geometry/free-spot'
import type { Measures } from '../geometry/items'
import { CanvasLimits, clampPlace } from '../limits'
import { imageDisplaySize, isPictureSize, newNode } from '../nodes/kinds'
import { dataNumber, dataText, withData } from '../nodes/node-data'
import type { Dataflow, DataflowNode, Id } from '../types'
import { hasRoomFor, markStale, type NewIds, updateNode } from './edit'
import type { EditedPicture } from './edit-results'

/**
 * Results that are only shown until the user adopts them. Each waits on a card beside its source, and gives nothing to
 * other nodes before.
 */

/** Below a picture on its card. */
const caption = 28

/** The card that shows the result for a picture of a node until it is adopted. */
export function pendingPreview(
  graph: Dataflow,
  sourceNodeId: Id,
  sourceAssetId: Id,
): DataflowNode | undefined {
  const { nodes } = indexOf(graph)
  const source = nodes.get(sourceNodeId)
  const preview = source && nodes.get(dataText(source, 'localImageResultNodeId'))
  const isPending =
    preview?.data?.localImagePendingAdoption === true &&
    dataText(preview, 'localImageSourceNodeId') === sourceNodeId &&
    dataText(preview, 'localImageSourceAssetId') === sourceAssetId
  return isPending ? preview : undefined
}

const showing = (assetId: Id) =>
  ({
    assetId,
    assetIds: [assetId],
    activeIndex: 0,
    status: 'ready',
    error: undefined,
  }) as const satisfies Partial<DataflowNode>

/** Adds a card with its wire from the source; it shows what the caller puts on it. */
function withCard(graph: Dataflow, source: DataflowNode, ids: NewIds, title: string): Dataflow {
  const at = placeBeside(graph, source, pictureRoom)
  const node = { ...newNode('image-display', ids.nodeId, at), title }
  const link = {
    id: ids.linkId,
    from: { nodeId: source.id, portId: 'output' },
    to: { nodeId: node.id, portId: 'image' },
  }
  return { ...graph, nodes: [...graph.nodes, node], links: [...graph.links, link] }
}

interface BegunPreview extends Size {
  assetId: Id
  requestId: Id
  startedAt: number
}

/** Makes the card that waits for a preview, or takes the one that is there. Throws when the canvas is full. */
export function beginLocalPreview(
  graph: Dataflow,
  sourceNodeId: Id,
  { assetId, width, height, requestId, startedAt }: BegunPreview,
  ids: NewIds,
): Dataflow {
  const source = indexOf(graph).nodes.get(sourceNodeId)
  if (!source) throw new Error('原图节点已移除')
  const present = pendingPreview(graph, sourceNodeId, assetId)
  if (!present && !hasRoomFor(graph, { nodes: 1, links: 1 })) {
    throw new Error('画布节点或连线已满，请先清理再生成')
  }
  const previewId = present?.id ?? ids.nodeId
  const ready = present ? graph : withCard(graph, source, ids, '局部编辑结果')
  const waiting = updateNode(ready, previewId, node =>
    withData(
      node,
      {
        followInput: false,
        localImagePendingAdoption: true,
        localImageSourceNodeId: sourceNodeId,
        localImageSourceAssetId: assetId,
        generationRequestId: requestId,
        generationStartedAt: startedAt,
        generationElapsedMs: null,
        sourceWidth: width,
        sourceHeight: height,
      },
      { status: 'running', error: undefined },
    ),
  )
  return updateNode(waiting, sourceNodeId, node =>
    withData(node, { localImageResultNodeId: previewId }),
  )
}

/** Shows a result that is not adopted yet; the same graph when no card waits for it. */
export function setLocalPreview(
  graph: Dataflow,
  sourceNodeId: Id,
  sourceAssetId: Id,
  { assetId, width, height, fault }: EditedPicture,
  now: number,
): Dataflow {
  const preview = pendingPreview(graph, sourceNodeId, sourceAssetId)
  if (!preview) return graph
  const startedAt = dataNumber(preview, 'generationStartedAt') ?? now
  return updateNode(graph, preview.id, node =>
    withData(
      node,
      {
        sourceWidth: width,
        sourceHeight: height,
        generationElapsedMs: Math.max(0, now - startedAt),
      },
      { ...showing(assetId), error: fault },
    ),
  )
}

/** Makes a shown result a picture of the canvas, on its card or on a new one. Throws when the canvas is full. */
export function adoptLocalPreviewNode(
  graph: Dataflow,
  sourceNodeId: Id,
  sourceAssetId: Id,
  resultAssetId: Id,
  { width, height }: Size,
  ids: NewIds,
): Dataflow {
  const source = indexOf(graph).nodes.get(sourceNodeId)
  if (!source) throw new Error('原图节点已移除')
  const pending = pendingPreview(graph, sourceNodeId, sourceAssetId)
  if (!pending) {
    if (!hasRoomFor(graph, { nodes: 1 })) throw new Error('画布节点已满，请先移除不需要的节点')
    if (!hasRoomFor(graph, { links: 1 })) throw new Error('画布连线已满，请先清理再采用')
  }
  const nodeId = pending?.id ?? ids.nodeId
  const ready = pending ? graph : withCard(graph, source, ids, '局部编辑')
  const adopted = updateNode(ready, nodeId, node =>
    withData(
      node,
      {
        followInput: false,
        localImagePendingAdoption: false,
        editOriginalId: sourceAssetId,
        ...(!pending && {
          sourceWidth: width,
          sourceHeight: height,
          editedFromAssetId: sourceAssetId,
        }),
      },
      {
        ...showing(resultAssetId),
        imageVersions: [[sourceAssetId, resultAssetId]],
      },
    ),
  )
  const freed = updateNode(adopted, sourceNodeId, node =>
    pending ? withData(node, { localImageResultNodeId: null }) : node,
  )
  return markStale(freed, nodeId)
}

/** Notes on a node which order for its picture is under way, and which result waits to be adopted. */
export function keepLocalEdit(
  graph: Dataflow,
  nodeId: Id,
  task: ImageEditTask | null,
  preview: LocalPreview | null,
): Dataflow {
  return updateNode(graph, nodeId, node =>
    withData(node, {
      localImageTask: task && taskText(task),
      localImageTaskMaskAssetId: task?.maskAssetId || null,
      localImagePreview: preview && JSON.stringify(preview),
      localImagePreviewAssetId: preview?.assetId ?? null,
      localImagePreviewMaskAssetId: preview?.maskAssetId ?? null,
    }),
  )
}

interface PlacedLayer {
  assetId: Id
  name: string
}

/** Puts layers on cards of their own beside their source, in a group when there are several. */
export function applyLayerStack(
  graph: Dataflow,
  sourceNodeId: Id,
  layers: readonly PlacedLayer[],
  nodeIds: readonly Id[],
  groupId: Id,
  size?: Size,
  measures?: Measures,
): Dataflow {
  const source = indexOf(graph).nodes.get(sourceNodeId)
  if (!source) throw new Error('原图节点已移除')
  const isUnique = (values: readonly string[]) => new Set(values).size === values.length
  const isValid =
    layers.length >= 1 &&
    layers.length <= CanvasLimits.nodeImages &&
    layers.length === nodeIds.length &&
    layers.every(({ assetId, name }) => assetId && name.trim()) &&
    isUnique(layers.map(({ assetId }) => assetId))
  if (!isValid) throw new Error('图层数据无效或编号重复')
  const hasSeveral = layers.length > 1
  const newIds = hasSeveral ? [...nodeIds, groupId] : nodeIds
  const taken = new Set(
    [...graph.nodes, ...(graph.notes ?? []), ...(graph.groups ?? [])].map(({ id }) => id),
  )
  if (!isUnique(newIds) || newIds.some(id => taken.has(id))) throw new Error('图层编号重复')
  if (!hasRoomFor(graph, { nodes: layers.length })) {
    throw new Error('画布节点已满，请先移除不需要的节点')
  }
  if (hasSeveral && !hasRoomFor(graph, { groups: 1 }))
    throw new Error('画布分组已满，请先清理再采用')

  const { width, height } = size ?? {
    width: dataNumber(source, 'sourceWidth') ?? Math.round(source.width),
    height: dataNumber(source, 'sourceHeight') ?? Math.round(source.height),
  }
  const isWhole = Number.isInteger(width) && Number.isInteger(height)
  if (!isWhole || !isPictureSize(width, height)) throw new Error('图层尺寸无效')

  const shown = imageDisplaySize(width, height)
  const step = shown.height + caption + 32
  const column = { width: shown.width, height: layers.length * step }
  const place = placeBeside(graph, source, column, measures)
  const nodes = layers.map(({ assetId, name }, i) => {
    const at = clampPlace({ x: place.x, y: place.y + i * step })
    return withData(
      newNode('image-display', nodeIds[i], at),
      { followInput: false, sourceWidth: width, sourceHeight: height },
      { title: name, ...showing(assetId) },
    )
  })
  const group = { id: groupId, title: '拆层结果', memberIds: [...nodeIds] }
  const grouped = hasSeveral ? { groups: [...(graph.groups ?? []), group] } : {}
  return { ...graph, nodes: [...graph.nodes, ...nodes], ...grouped }
}
