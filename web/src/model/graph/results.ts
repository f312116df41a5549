import { type GraphIndex, indexOf } from '../flow/graph-index'
import { orderedCount } from '../flow/ordered-count'
import { ownAssets, shownAssets, unique } from '../flow/values'
import type { Size } from '../geometry/box'
import { filmRoom, pictureRoom } from '../geometry/cards'
import { placeBeside } from '../geometry/free-spot'
import type { Measures } from '../geometry/items'
import { CanvasLimits } from '../limits'
import {
  type DisplayKind,
  defaultTitle,
  isImageKind,
  isVideoKind,
  newNode,
  ownTitle,
} from '../nodes/kinds'
import { dataNumber, dataText, withData } from '../nodes/node-data'
import { cutText } from '../text'
import type { Dataflow, DataflowNode, Id, NodeKind } from '../types'
import { hasRoomFor, markStale, type NewIds, updateNode } from './edit'
import { usedAssetIds } from './versions'

/** With the room that the largest result takes up. */
interface ResultRoute extends Size {
  output: string
  display: DisplayKind
  input: string
}

const resultGap = 120

function routeOf(kind: NodeKind): ResultRoute {
  if (isImageKind(kind)) {
    return { output: 'images', display: 'image-display', input: 'images', ...pictureRoom }
  }
  return isVideoKind(kind)
    ? { output: 'video', display: 'video-display', input: 'video', ...filmRoom }
    : { output: 'audio', display: 'audio-display', input: 'audio', width: 280, height: 210 }
}

/** Everything a display node holds or shows, so that taking results over loses nothing. */
const heldAssets = (graph: Dataflow, node: DataflowNode): Id[] =>
  unique([...ownAssets(node), ...shownAssets(graph, node)])

/** Whether a display node still waits for the results of some other request. */
function waitsForOther(display: DataflowNode, requestId: string): boolean {
  const request = dataText(display, 'generationRequestId')
  const unfinished = ['running', 'queued', 'error'].includes(display.status ?? '')
  return unfinished && request !== '' && request !== requestId
}

/** The display nodes that may take a node's results: the one reserved for the request comes first. */
function receivers(index: GraphIndex, node: DataflowNode, route: ResultRoute): DataflowNode[] {
  const requestId = dataText(node, 'requestId')
  const reserved = index.nodes.get(dataText(node, 'generationResultNodeId'))
  const isReserved =
    reserved?.kind === 'image-display' &&
    requestId !== '' &&
    dataText(reserved, 'generationRequestId') === requestId
  const linked = index
    .linksFrom({ nodeId: node.id, portId: route.output })
    .map(({ to }) => index.nodes.get(to.nodeId))
    .filter(item => item?.kind === route.display && !waitsForOther(item, requestId))
  return [...(isReserved ? [reserved] : []), ...linked] as DataflowNode[]
}

const plainTitle = '生成结果'

/** Results are found by the name of the card that made them. One that their own card has stays. */
function resultTitle({ kind, title }: DataflowNode, maker: DataflowNode): string | undefined {
  const isNamed = title && ![plainTitle, defaultTitle(kind)].includes(title)
  return (!isNamed && ownTitle(maker)) || title
}

function withResultNode(
  graph: Dataflow,
  node: DataflowNode,
  route: ResultRoute,
  ids: NewIds,
  { height = 210, measures }: { height?: number; measures?: Measures } = {},
): Dataflow {
  const at = placeBeside(graph, node, route, measures, resultGap)
  const display: DataflowNode = {
    ...newNode(route.display, ids.nodeId, at),
    title: ownTitle(node) || plainTitle,
    width: route.width,
    height,
    sourceNodeId: node.id,
  }
  const link = {
    id: ids.linkId,
    from: { nodeId: node.id, portId: route.output },
    to: { nodeId: display.id, portId: route.input },
  }
  return { ...graph, nodes: [...graph.nodes, display], links: [...graph.links, link] }
}

/** Puts an empty display node beside an AI node that has none for its results. */
export function withEmptyResult(graph: Dataflow, nodeId: Id, ids: NewIds): Dataflow {
  const index = indexOf(graph)
  const node = index.nodes.get(nodeId)
  if (!node) return graph
  const route = routeOf(node.kind)
  const isShown = index
    .linksFrom({ nodeId, portId: route.output })
    .some(({ to }) => index.nodes.get(to.nodeId)?.kind === route.display)
  return isShown ? graph : withResultNode(graph, node, route, ids, { height: 400 })
}

function expectedImages(graph: Dataflow, node: DataflowNode): number {
  return node.data?.imageOperation === 'layers'
    ? (dataNumber(node, 'layerMaxImages') ?? CanvasLimits.nodeImages)
    : orderedCount(graph, node)
}

/**
 * Finds or makes the display node that will take the images of a run, and marks it as waiting. The
 * AI node must already hold its request id and start time. Throws when the canvas is full.
 */
export function reserveResultNode(
  graph: Dataflow,
  nodeId: Id,
  ids: NewIds,
  measures?: Measures,
): Dataflow {
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node || !isImageKind(node.kind)) return graph
  const route = routeOf(node.kind)
  const room = CanvasLimits.nodeImages - expectedImages(graph, node)
  const present = receivers(indexOf(graph), node, route).find(
    display => heldAssets(graph, display).length <= room,
  )
  if (!present && !hasRoomFor(graph, { nodes: 1, links: 1 })) {
    throw new Error('画布节点或连线已达上限，请先清理再生成')
  }
  const resultId = present?.id ?? ids.nodeId
  const ready = present ? graph : withResultNode(graph, node, route, ids, { measures })
  const waiting = updateNode(ready, resultId, display => {
    const held = heldAssets(graph, display)
    return withData(
      display,
      {
        followInput: false,
        generationRequestId: dataText(node, 'requestId') || null,
        generationStartedAt: dataNumber(node, 'generationStartedAt') ?? null,
        generationElapsedMs: null,
      },
      {
        title: resultTitle(display, node),
        status: 'running',
        error: undefined,
        ...(held.length > 0 && { assetIds: held }),
      },
    )
  })
  return updateNode(waiting, nodeId, item => withData(item, { generationResultNodeId: resultId }))
}

/**
 * Puts finished results into the AI node and, after what is there already, into a display node
 * beside it. `now` is the time in milliseconds.
 */
export function deliverResults(
  graph: Dataflow,
  nodeId: Id,
  assetIds: readonly Id[],
  ids: NewIds,
  modelLabel: string,
  now: number | undefined,
  measures?: Measures,
): Dataflow {
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node || assetIds.length === 0) return graph
  const route = routeOf(node.kind)
  const joined = (display: DataflowNode) => unique([...heldAssets(graph, display), ...assetIds])
  const present = receivers(indexOf(graph), node, route).find(
    display => joined(display).length <= CanvasLimits.nodeImages,
  )
  const receiverId = present?.id ?? ids.nodeId
  const withReceiver = present ? graph : withResultNode(graph, node, route, ids, { measures })

  const done = updateNode(withReceiver, nodeId, item => ({
    ...item,
    assetId: assetIds[0],
    assetIds: [...assetIds],
    outputRevision: (item.outputRevision ?? 0) + 1,
    status: 'ready',
    error: undefined,
  }))
  const delivered = updateNode(done, receiverId, display => {
    const all = present ? joined(present) : [...assetIds]
    const changes: Partial<DataflowNode> = {
      title: resultTitle(display, node),
      assetId: all[0],
      assetIds: all,
      activeIndex: all.indexOf(assetIds[0]),
      status: 'ready',
      error: undefined,
    }
    if (route.display === 'audio-display') {
      return withData(
        display,
        { followInput: false },
        { ...changes, audioEdit: undefined, transcript: undefined },
      )
    }
    if (route.display !== 'image-display') {
      // A frame that was taken out of the older film has a card of its own.
      return withData(display, { followInput: false }, { ...changes, frameAssetId: undefined })
    }
    const startedAt = dataNumber(node, 'generationStartedAt')
    return withData(
      display,
      {
        followInput: false,
        sourceWidth: null,
        sourceHeight: null,
        generationElapsedMs: startedAt && now ? Math.max(0, now - startedAt) : null,
      },
      changes,
    )
  })
  const stale = markStale(delivered, receiverId)
  return isImageKind(node.kind) ? labelImages(stale, assetIds, modelLabel) : stale
}

/** Remembers which model made these images, and forgets images that are no longer used. */
export function labelImages(graph: Dataflow, assetIds: readonly Id[], label: string): Dataflow {
  const text = cutText(label.trim(), CanvasLimits.modelLabelLength)
  if (!text) return graph
  const before = graph.imageModelLabels ?? {}
  const used = usedAssetIds(graph)
  const labels = Object.fromEntries([
    ...Object.entries(before).filter(([id]) => used.has(id)),
    ...assetIds.map(id => [id, text]),
  ])
  const keys = Object.keys(labels)
  const same =
    keys.length === Object.keys(before).length && keys.every(id => labels[id] === before[id])
  return same ? graph : { ...graph, imageModelLabels: labels }
}
