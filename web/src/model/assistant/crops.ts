import { indexOf } from '../flow/graph-index'
import { portValue } from '../flow/values'
import { hasRoomFor } from '../graph/edit'
import { nodeOfFile } from '../graph/imports'
import { defaultTitle } from '../nodes/kinds'
import type { Dataflow, DataflowNode, Id, Point } from '../types'
import { nodeImages } from './references'
import type { WorkflowComparison, WorkflowCrop, WorkflowReply } from './reply'

const rowHeight = 520
const missingPicture = '裁切素材已失效或画布中没有可用图像'

function pictureOf(graph: Dataflow, nodeId: Id, index: number, failure: string): Id {
  const node = indexOf(graph).nodes.get(nodeId)
  const picture = node && nodeImages(graph, node)[index]
  if (!picture) throw new Error(failure)
  return picture
}

/** Which picture goes into an order, as the plan tells it to the user: he pays for a change of this one. */
export function nameOf(graph: Dataflow, nodeId: Id, picture: Id): string {
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node) return ''
  const stack = portValue(graph, nodeId, 'outputs').assetIds
  const isOneOfStack = stack.length > 1 && stack.includes(picture)
  const place = isOneOfStack ? `（第 ${stack.indexOf(picture) + 1} 张）` : ''
  return (node.title || defaultTitle(node.kind)) + place
}

export interface CroppedPicture {
  assetId: Id
  width: number
  height: number
}

export interface CropOptions {
  /** Cuts a rectangle, in fractions of the sides, out of a picture and stores it. */
  crop(assetId: Id, rect: WorkflowCrop['rect'], signal?: AbortSignal): Promise<CroppedPicture>
  origin: Point
  newId: () => Id
  signal?: AbortSignal
  onProgress?(text: string): void
}

/** The nodes for what was cut out, and their ids by the names that the reply gives them. */
export interface WorkflowCrops {
  nodes: DataflowNode[]
  aliases: ReadonlyMap<string, Id>
}

/** Stand-ins for the cards that the crops of a reply will make, to try what comes after them. */
export function pretendToCrop(
  graph: Dataflow,
  crops: readonly WorkflowCrop[],
  newId: () => Id,
): WorkflowCrops {
  const nodes = crops.map(({ sourceNodeId, assetIndex }) => {
    const picture = pictureOf(graph, sourceNodeId, assetIndex, missingPicture)
    const name = nameOf(graph, sourceNodeId, picture)
    const file = { assetId: newId(), name, mimeType: 'image/png', width: 1, height: 1 }
    return nodeOfFile(file, newId(), { x: 0, y: 0 })
  })
  return { nodes, aliases: new Map(crops.map(({ id }, at) => [id, nodes[at].id])) }
}

/** Carries out the crops of a reply. The canvas may change meanwhile, so the caller adds the nodes to that of then. */
export async function cropForWorkflow(
  graph: Dataflow,
  crops: readonly WorkflowCrop[],
  { crop, origin, newId, signal, onProgress }: CropOptions,
): Promise<WorkflowCrops> {
  if (!hasRoomFor(graph, { nodes: crops.length })) {
    throw new Error('画布节点或连线已达到数量上限')
  }
  const sources = crops.map(({ sourceNodeId, assetIndex }) =>
    pictureOf(graph, sourceNodeId, assetIndex, missingPicture),
  )
  const nodes: DataflowNode[] = []
  const aliases = new Map<string, Id>()
  for (const [index, { id, sourceNodeId, rect }] of crops.entries()) {
    signal?.throwIfAborted()
    onProgress?.(`正在裁切素材 ${index + 1}/${crops.length}…`)
    const cropped = await crop(sources[index], rect, signal)
    // It doesn't begin with that card's name, by which the user still means the card itself.
    const name = `取自${nameOf(graph, sourceNodeId, sources[index])}`
    const file = { ...cropped, name, mimeType: 'image/png' }
    const node = nodeOfFile(file, newId(), { x: origin.x, y: origin.y + index * rowHeight })
    nodes.push(node)
    aliases.set(id, node.id)
  }
  signal?.throwIfAborted()
  return { nodes, aliases }
}

/** The reply with the crops carried out: what names them now names their nodes. */
export function withCrops(reply: WorkflowReply, aliases: ReadonlyMap<string, Id>): WorkflowReply {
  const real = (id: string) => aliases.get(id) ?? id
  return {
    ...reply,
    crops: [],
    links: reply.links.map(({ from, to }) => ({
      from: { ...from, nodeId: real(from.nodeId) },
      to: { ...to, nodeId: real(to.nodeId) },
    })),
    groups: reply.groups.map(group =>
      group.action === 'upsert' ? { ...group, memberIds: group.memberIds.map(real) } : group,
    ),
    comparisons: reply.comparisons.map(comparison => ({
      ...comparison,
      sourceNodeId: real(comparison.sourceNodeId),
      resultNodeId: real(comparison.resultNodeId),
    })),
  }
}

export interface ComparedPicture {
  assetId: Id
  label: string
  /** In pixels, when the canvas knows it. */
  width?: number
  height?: number
}

/** The two pictures that a reply lays over each other. */
export function comparisonPair(
  graph: Dataflow,
  { sourceNodeId, resultNodeId, sourceAssetIndex, resultAssetIndex }: WorkflowComparison,
): [ComparedPicture, ComparedPicture] {
  const side = (nodeId: Id, index: number, label: string): ComparedPicture => {
    const assetId = pictureOf(graph, nodeId, index, '比较图片已失效或画布中没有可用图像')
    const data = indexOf(graph).nodes.get(nodeId)?.data
    const { sourceWidth, sourceHeight } = data ?? {}
    return {
      assetId,
      label,
      ...(sourceWidth && sourceHeight && { width: sourceWidth, height: sourceHeight }),
    }
  }
  const source = side(sourceNodeId, sourceAssetIndex, '图像 1')
  const result = side(resultNodeId, resultAssetIndex, '图像 2')
  if (source.assetId === result.assetId) throw new Error('请选择两张不同的图片进行比较')
  return [source, result]
}
