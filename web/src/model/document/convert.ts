import { hasSelected } from '../board/board'
import { GraphIndex } from '../flow/graph-index'
import { checkLinkIn } from '../flow/links'
import { hasRoomFor, repairGroups } from '../graph/edit'
import { CanvasLimits } from '../limits'
import { isRemovedKind } from '../nodes/kinds'
import { cutText } from '../text'
import type {
  CanvasDocument,
  CanvasState,
  ChatMessage,
  Dataflow,
  DataflowLink,
  DataflowNode,
  Id,
} from '../types'

type Stored = Record<string, unknown>

const text = (value: unknown) => (typeof value === 'string' ? value : '')

function withoutRemovedKinds(state: CanvasState, graph: Dataflow): CanvasState {
  const removed = new Set(graph.nodes.filter(({ kind }) => isRemovedKind(kind)).map(({ id }) => id))
  if (removed.size === 0) return state
  const dataflow = repairGroups({
    ...graph,
    nodes: graph.nodes.filter(({ id }) => !removed.has(id)),
    links: graph.links.filter(
      ({ from, to }) => !removed.has(from.nodeId) && !removed.has(to.nodeId),
    ),
  })
  const converted = { ...state, dataflow }
  return hasSelected(converted) ? converted : { ...converted, selectedId: null }
}

function place(
  item: Stored,
): Pick<DataflowNode, 'id' | 'x' | 'y' | 'width' | 'height' | 'collapsed'> {
  return {
    id: text(item.id),
    x: Number(item.x),
    y: Number(item.y),
    width: 240,
    height: 148,
    collapsed: false,
  }
}

function imageNode(item: Stored): DataflowNode {
  const [operation, modelLabel] = [text(item.operation), text(item.modelLabel)]
  const references = Array.isArray(item.referenceImageAssetIds) ? item.referenceImageAssetIds : []
  return {
    ...place(item),
    kind: 'image-display',
    assetId: text(item.assetId),
    ...(text(item.sourceId) && { sourceNodeId: text(item.sourceId) }),
    ...(text(item.prompt) && { prompt: text(item.prompt) }),
    ...(text(item.modelId) && { modelId: text(item.modelId) }),
    status: 'ready',
    data: {
      legacyKind: text(item.kind),
      legacyWidth: Number(item.width),
      legacyHeight: Number(item.height),
      ...(operation && { operation }),
      ...(modelLabel && { modelLabel }),
      ...(references.length > 0 && { referenceImageCount: references.length }),
    },
  }
}

const labelOf = (item: Stored) =>
  cutText((text(item.modelLabel) || text(item.modelId)).trim(), CanvasLimits.modelLabelLength)

/**
 * Gives a layer that the server has placed on the older board a card of its own; the same graph when it has one. Throws
 * when the canvas is full.
 */
export function addArrivedItem(graph: Dataflow, item: Stored): Dataflow {
  const node = imageNode(item)
  if (graph.nodes.some(({ id }) => id === node.id)) return graph
  if (!hasRoomFor(graph, { nodes: 1 })) throw new Error('画布节点已满，结果可在历史记录中查看')
  const [assetId, label] = [text(item.assetId), labelOf(item)]
  const imageModelLabels = { ...graph.imageModelLabels, ...(label && { [assetId]: label }) }
  return { ...graph, nodes: [...graph.nodes, node], imageModelLabels }
}

function chatNode(object: Stored): DataflowNode {
  return {
    ...place(object),
    kind: 'ai-chat',
    ...(text(object.text) && { prompt: text(object.text) }),
    ...(Array.isArray(object.messages) && { messages: object.messages as ChatMessage[] }),
    status: 'idle',
  }
}

function linksBetween(nodes: DataflowNode[], itemIds: ReadonlySet<Id>, connections: Stored[]) {
  const index = new GraphIndex(nodes, [])
  const links: DataflowLink[] = []
  for (const { id, from, to } of connections) {
    const ends = [from, to].map(end => text((end as Stored | undefined)?.itemId))
    if (!ends.every(end => itemIds.has(end)) || index.nodes.has(text(id))) continue
    const link = {
      id: text(id),
      from: { nodeId: ends[0], portId: 'output' },
      to: { nodeId: ends[1], portId: 'images' },
    }
    if (!checkLinkIn(index, link).ok) continue
    index.add(link)
    links.push(link)
  }
  return links
}

/** The board's own fields stay as they are, so that nothing of an old canvas is lost. */
function fromBoard(state: CanvasState): CanvasState {
  const chats = (state.objects ?? []).filter(({ kind }) => kind === 'ai-text')
  const nodes = [...state.items.map(imageNode), ...chats.map(chatNode)]
  const itemIds = new Set(state.items.map(({ id }) => text(id)))
  const labels = state.items
    .map(item => [text(item.assetId), labelOf(item)])
    .filter(([, label]) => label)
  return {
    ...state,
    ...(state.objects && { objects: state.objects.filter(object => !chats.includes(object)) }),
    dataflow: {
      nodes,
      links: linksBetween(nodes, itemIds, state.connections ?? []),
      ...(labels.length > 0 && { imageModelLabels: Object.fromEntries(labels) }),
    },
  }
}

/** A link that leads nowhere and a group of nothing say nothing, and would stop whoever reads the graph. */
function withoutFragments(graph: Dataflow): Dataflow {
  const links = graph.links.filter(({ from, to }) => from?.nodeId && to?.nodeId)
  const groups = graph.groups?.filter(({ memberIds }) => Array.isArray(memberIds))
  const isWhole = links.length === graph.links.length && groups?.length === graph.groups?.length
  return isWhole ? graph : { ...graph, links, groups }
}

function convertState(state: CanvasState): CanvasState {
  if (!state.dataflow) return fromBoard(state)
  const dataflow = withoutFragments(state.dataflow)
  const whole = dataflow === state.dataflow ? state : { ...state, dataflow }
  return withoutRemovedKinds(whole, dataflow)
}

/** Brings a canvas of any age into the form this page edits; the same object when it has it already. */
export function convertCanvasToDataflow(canvas: CanvasDocument): CanvasDocument {
  const state = convertState(canvas.state)
  const { published } = canvas
  const publishedState = published && convertState(published.state)
  if (state === canvas.state && (!published || publishedState === published.state)) return canvas
  return {
    ...canvas,
    state,
    ...(published && publishedState && { published: { ...published, state: publishedState } }),
  }
}
