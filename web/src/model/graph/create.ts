import { indexOf } from '../flow/graph-index'
import { checkLink, portType, typesCompatible } from '../flow/links'
import { linkValue, portValue } from '../flow/values'
import { overlap } from '../geometry/box'
import { cardBox } from '../geometry/cards'
import { clearPlace, findFreeSpot } from '../geometry/free-spot'
import { layoutItems, type Measures } from '../geometry/items'
import { clampPlace } from '../limits'
import {
  type DisplayKind,
  hasPicture,
  mediaPortType,
  newNode,
  type PortType,
  portsOf,
} from '../nodes/kinds'
import { withData } from '../nodes/node-data'
import type { Dataflow, DataflowLink, DataflowNode, Id, Point, PortRef } from '../types'
import { hasRoomFor, type NewIds, updateNode } from './edit'
import { followInputs } from './links'

const displays: Partial<Record<PortType, { kind: DisplayKind; input: string }>> = {
  Image: { kind: 'image-display', input: 'image' },
  Images: { kind: 'image-display', input: 'images' },
  Text: { kind: 'text-display', input: 'text' },
  Video: { kind: 'video-display', input: 'video' },
  Audio: { kind: 'audio-display', input: 'audio' },
}

/** Adds a node, and the link to it where the link rules allow one. */
function addLinked(graph: Dataflow, node: DataflowNode, link?: DataflowLink): Dataflow {
  const added = { ...graph, nodes: [...graph.nodes, node] }
  return link && checkLink(added, link).ok ? { ...added, links: [...added.links, link] } : added
}

/** A display node for what a wire carries that was dropped on the empty stage. */
export function createDisplayForPort(
  graph: Dataflow,
  from: PortRef,
  point: Point,
  ids: NewIds,
): Dataflow {
  const type = portType(indexOf(graph).nodes.get(from.nodeId), from.portId)
  const display = type && displays[type]
  if (!display || !hasRoomFor(graph, { nodes: 1, links: 1 })) return graph
  const node = withData(newNode(display.kind, ids.nodeId, clampPlace(point)), { followInput: true })
  const to = { nodeId: node.id, portId: display.input }
  return followInputs(addLinked(graph, node, { id: ids.linkId, from, to }))
}

/** A node that holds a frame or clip taken from the media at `from`. */
export function createAssetNode(
  graph: Dataflow,
  from: PortRef,
  point: Point,
  ids: NewIds,
  assetId: Id,
  mimeType: string,
  title?: string,
): Dataflow {
  const type = mediaPortType(mimeType)
  const display = displays[type]
  if (type === 'Text' || !display || !hasRoomFor(graph, { nodes: 1, links: 1 })) return graph
  const defaultTitles = { Image: '提取的图像', Video: '截取片段', Audio: '音频' }
  const node = withData(
    newNode(display.kind, ids.nodeId, clampPlace(point)),
    { followInput: false, mimeType },
    {
      title: title || defaultTitles[type],
      assetId,
      assetIds: [assetId],
      activeIndex: 0,
      status: 'ready',
    },
  )
  const given = portType(indexOf(graph).nodes.get(from.nodeId), from.portId)
  const input = portsOf(node).find(
    port => port.direction === 'input' && given && typesCompatible(given, port.type),
  )
  if (!input) return addLinked(graph, node)
  const to = { nodeId: node.id, portId: input.id }
  return addLinked(graph, node, { id: ids.linkId, from, to })
}

/** Moves a node that was just added off what lies there already. */
export function moveClear(graph: Dataflow, nodeId: Id, measures?: Measures): Dataflow {
  const others = { ...graph, nodes: graph.nodes.filter(({ id }) => id !== nodeId) }
  return updateNode(graph, nodeId, node => {
    const box = cardBox(graph, node, measures?.sizes, measures?.pictures)
    return { ...node, ...clearPlace(others, box, measures) }
  })
}

export type ToolKind = 'mask-editor' | 'image-prompt-extract'

/**
 * Finds or makes the tool node for the image that a card shows. Undefined when the card shows none,
 * the canvas is full or there is no place left.
 */
export function openToolNode(
  graph: Dataflow,
  nodeId: Id,
  kind: ToolKind,
  ids: NewIds,
  measures?: Measures,
): { graph: Dataflow; nodeId: Id } | undefined {
  const index = indexOf(graph)
  const node = index.nodes.get(nodeId)
  if (!node || !hasPicture(node.kind)) return undefined
  const from = { nodeId, portId: 'output' }
  const assetId = portValue(graph, nodeId, 'output').assetIds[0]
  if (!assetId) return undefined

  const input = kind === 'mask-editor' ? 'source' : 'image'
  const present = index
    .linksFrom(from)
    .find(
      link =>
        link.to.portId === input &&
        index.nodes.get(link.to.nodeId)?.kind === kind &&
        linkValue(graph, link).assetIds[0] === assetId,
    )
  if (present) return { graph, nodeId: present.to.nodeId }
  if (!hasRoomFor(graph, { nodes: 1, links: 1 })) return undefined

  const items = layoutItems(graph, measures)
  const card = cardBox(graph, node, measures?.sizes, measures?.pictures)
  const size = { width: 320, height: kind === 'mask-editor' ? 200 : 440 }
  const wanted = { x: card.x + card.width + 80, y: card.y, ...size }
  const place = findFreeSpot(items, wanted, wanted.x)
  if (items.some(item => overlap(item, { ...place, ...size }))) return undefined

  const severalShown =
    node.kind === 'image-display' && portValue(graph, nodeId, 'outputs').assetIds.length > 1
  const tool = { ...newNode(kind, ids.nodeId, place), ...size }
  const link: DataflowLink = {
    id: ids.linkId,
    from,
    to: { nodeId: tool.id, portId: input },
    ...(severalShown && { pinnedImageAssetId: assetId }),
  }
  return { graph: addLinked(graph, tool, link), nodeId: tool.id }
}
