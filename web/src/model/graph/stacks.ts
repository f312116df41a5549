import { indexOf } from '../flow/graph-index'
import { activeIndexIn, linkValue, ownAssets, shownAssets, unique } from '../flow/values'
import { CanvasLimits, clampPlace } from '../limits'
import { hasPicture, newNode } from '../nodes/kinds'
import { withData } from '../nodes/node-data'
import type { Box, Dataflow, DataflowLink, DataflowNode, Id, Point } from '../types'
import { hasRoomFor, markStale, repairGroups } from './edit'
import { cropsAmong, versionsAmong, versionsOf } from './versions'

const isImageCard = (node: DataflowNode) => hasPicture(node.kind)

/** The images of both when one card may be dropped on the other, those of the lower card first. */
export function stackUnion(graph: Dataflow, fromId: Id, ontoId: Id): Id[] | undefined {
  const { nodes } = indexOf(graph)
  const from = nodes.get(fromId)
  const onto = nodes.get(ontoId)
  if (!from || !onto || from === onto) return undefined
  if (!isImageCard(from) || onto.kind !== 'image-display') return undefined
  const dropped = shownAssets(graph, from)
  const present = shownAssets(graph, onto)
  const union = unique([...present, ...dropped])
  const fits = union.length >= 2 && union.length <= CanvasLimits.nodeImages
  return dropped.length > 0 && present.length > 0 && fits ? union : undefined
}

/** Why two cards must not be stacked yet, although their images would fit. */
export function stackRefusal(graph: Dataflow, fromId: Id, ontoId: Id): string | undefined {
  const { nodes } = indexOf(graph)
  const pending = [nodes.get(fromId), nodes.get(ontoId)].filter(
    node => node?.data?.localImagePendingAdoption === true,
  )
  if (pending.length === 0) return undefined
  return pending.some(node => node?.status === 'running')
    ? '图像仍在生成，请完成后采用再堆叠'
    : '此图像是未采用的预览，请先点击图像上的“采用”，再拖动堆叠'
}

/** The card under a dragged one that would take its images, the nearest when there are several. */
export function findStackTarget(
  graph: Dataflow,
  draggedId: Id,
  boxes: ReadonlyMap<Id, Box>,
): Id | undefined {
  const dragged = boxes.get(draggedId)
  if (!dragged) return undefined
  const centre = (box: Box) => box.x + box.width / 2
  let nearest: { id: Id; distance: number } | undefined
  for (const [id, box] of boxes) {
    const dx = Math.abs(centre(box) - centre(dragged))
    const dy = Math.abs(box.y - dragged.y)
    if (dx >= 0.64 * Math.min(box.width, dragged.width) || dy >= 100) continue
    const distance = Math.hypot(dx, dy)
    if (nearest && distance >= nearest.distance) continue
    if (stackUnion(graph, draggedId, id)) nearest = { id, distance }
  }
  return nearest?.id
}

const expandedOn = (node: DataflowNode) =>
  node.kind === 'image-expand' ? ownAssets(node) : (node.expandedAssetIds ?? [])

/** A link of the dropped card, now leaving the stack with the same image. */
function movedLink(graph: Dataflow, link: DataflowLink, ontoId: Id): DataflowLink {
  const { assetIds } = linkValue(graph, link)
  if (assetIds.length > 1) return { ...link, from: { nodeId: ontoId, portId: 'outputs' } }
  return {
    ...link,
    from: { nodeId: ontoId, portId: 'output' },
    pinnedImageAssetId: assetIds[0] ?? link.pinnedImageAssetId,
  }
}

const linkKey = ({ from, to, pinnedImageAssetId }: DataflowLink) =>
  [from.nodeId, from.portId, to.nodeId, to.portId, pinnedImageAssetId].join(' ')

function withoutRepeats(links: DataflowLink[]): DataflowLink[] {
  return [...new Map(links.toReversed().map(link => [linkKey(link), link])).values()].toReversed()
}

/** Puts the images of one card on another; the dropped card goes. */
export function stackImages(graph: Dataflow, fromId: Id, ontoId: Id): Dataflow {
  const union = stackUnion(graph, fromId, ontoId)
  const from = indexOf(graph).nodes.get(fromId)
  if (!union || !from || stackRefusal(graph, fromId, ontoId)) return graph
  const dropped = shownAssets(graph, from)
  const current = dropped[activeIndexIn(from, dropped)]

  const nodes = graph.nodes
    .filter(({ id }) => id !== fromId)
    .map(onto => {
      if (onto.id !== ontoId) return onto
      const expanded = unique([...expandedOn(onto), ...expandedOn(from)])
      const versions = versionsAmong(
        [...(onto.imageVersions ?? []), ...(from.imageVersions ?? [])],
        union,
      )
      return withData(
        onto,
        { followInput: false, sourceWidth: null, sourceHeight: null },
        {
          assetId: union[0],
          assetIds: union,
          activeIndex: union.indexOf(current),
          expandedAssetIds: expanded.filter(id => union.includes(id)),
          imageVersions: versions.slice(0, CanvasLimits.imageVersions),
          imageCrops: cropsAmong([...(onto.imageCrops ?? []), ...(from.imageCrops ?? [])], union),
          sourceNodeId: undefined,
        },
      )
    })
  const links = graph.links
    .filter(({ to }) => to.nodeId !== fromId && to.nodeId !== ontoId)
    .map(link => (link.from.nodeId === fromId ? movedLink(graph, link, ontoId) : link))
  return markStale(repairGroups({ ...graph, nodes, links: withoutRepeats(links) }), ontoId)
}

/** Takes one image off a card that shows several and gives it a card of its own. */
export function splitImage(
  graph: Dataflow,
  nodeId: Id,
  newNodeId: Id,
  index: number,
  position?: Point,
): Dataflow {
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node || !isImageCard(node) || !hasRoomFor(graph, { nodes: 1 })) return graph
  const shown = shownAssets(graph, node)
  const assetId = shown[index]
  if (shown.length < 2 || !assetId) return graph

  const rest = shown.filter(id => id !== assetId)
  const active = shown[activeIndexIn(node, shown)]
  const kept = withData(
    node,
    { followInput: false, sourceWidth: null, sourceHeight: null },
    {
      assetId: rest[0],
      assetIds: rest,
      activeIndex: active === assetId ? Math.min(index, rest.length - 1) : rest.indexOf(active),
      expandedAssetIds: node.expandedAssetIds?.filter(id => id !== assetId),
      imageVersions: versionsAmong(node.imageVersions, rest),
      imageCrops: cropsAmong(node.imageCrops, rest),
    },
  )

  const isExpanded = expandedOn(node).includes(assetId)
  const at = position ?? { x: node.x, y: node.y - 210 }
  const versions = versionsOf(node, assetId)
  const taken = withData(
    newNode(isExpanded ? 'image-expand' : node.kind, newNodeId, clampPlace(at)),
    { followInput: false },
    {
      title: isExpanded ? '扩图结果' : '提取的图像',
      assetId,
      assetIds: [assetId],
      activeIndex: 0,
      imageVersions: versions.length > 1 ? [versions] : undefined,
      imageCrops: cropsAmong(node.imageCrops, [assetId]),
      status: 'ready',
    },
  )

  const carriesIt = (link: DataflowLink) =>
    link.from.nodeId === nodeId &&
    link.from.portId === 'output' &&
    linkValue(graph, link).assetIds[0] === assetId
  const links = graph.links.map(link =>
    carriesIt(link)
      ? { ...link, from: { nodeId: newNodeId, portId: 'output' }, pinnedImageAssetId: undefined }
      : link,
  )
  const nodes = [...graph.nodes.map(item => (item === node ? kept : item)), taken]
  return markStale({ ...graph, nodes, links }, nodeId)
}
