import { type ExpandLayout, expandLayoutData } from '../edits/expand-layout'
import { type ExpandTask, taskText } from '../edits/tasks'
import { indexOf } from '../flow/graph-index'
import { inputAssets, portValue } from '../flow/values'
import type { Size } from '../geometry/box'
import { cardWidth, pictureRoom } from '../geometry/cards'
import { placeBeside } from '../geometry/free-spot'
import type { Measures } from '../geometry/items'
import { hasPicture, imageDisplaySize, newNode } from '../nodes/kinds'
import { dataNumber, dataText, type NodeData, withData } from '../nodes/node-data'
import type { Dataflow, DataflowLink, DataflowNode, Id } from '../types'
import { hasRoomFor, markStale, type NewIds, updateNode } from './edit'
import { labelImages } from './results'

/** The link that brings an expand node its picture. */
export const expandSource = (graph: Dataflow, nodeId: Id): DataflowLink | undefined =>
  indexOf(graph).linksInto({ nodeId, portId: 'source' })[0]

/**
 * Puts an expand node for a card's picture beside the card, clear of what is there. With a task it is one that is
 * ordered once more. The same graph when there is no picture or no room.
 */
export function createExpandNode(
  graph: Dataflow,
  sourceNodeId: Id,
  ids: NewIds,
  { task, measures }: { task?: ExpandTask; measures?: Measures } = {},
): Dataflow {
  const index = indexOf(graph)
  const source = index.nodes.get(sourceNodeId)
  const from = { nodeId: sourceNodeId, portId: 'output' }
  const hasOutput =
    source && hasPicture(source.kind) && portValue(graph, source.id, 'output').assetIds[0]
  if (!source || !hasOutput || !hasRoomFor(graph, { nodes: 1, links: 1 })) return graph

  const at = placeBeside(graph, source, pictureRoom, measures)
  const width = cardWidth(graph, source, measures?.pictures)
  const node = {
    ...newNode('image-expand', ids.nodeId, at),
    width,
    modelId: task?.model.id ?? source.modelId,
  }
  const link: DataflowLink = {
    id: ids.linkId,
    from,
    to: { nodeId: node.id, portId: 'source' },
    ...(task && { pinnedImageAssetId: task.assetId }),
  }
  const added = task
    ? withData(
        node,
        {
          ...expandLayoutData(task.layout),
          expandFeatherPercent: task.featherPercent ?? 5,
          expandClosed: true,
        },
        { prompt: task.description },
      )
    : node
  return { ...graph, nodes: [...graph.nodes, added], links: [...graph.links, link] }
}

/** Remembers an order of the expand editor, or forgets it. The picture that it is about stays the node's source. */
export function keepExpandTask(
  graph: Dataflow,
  nodeId: Id,
  task: string | null,
  assetId?: Id,
): Dataflow {
  const kept = updateNode(graph, nodeId, node => withData(node, { expandTask: task }))
  const link = expandSource(kept, nodeId)
  if (!link || !assetId || link.pinnedImageAssetId === assetId) return kept
  const pinned = { ...link, pinnedImageAssetId: assetId }
  return { ...kept, links: kept.links.map(item => (item === link ? pinned : item)) }
}

export const keepExpandLayout = (graph: Dataflow, nodeId: Id, layout: ExpandLayout): Dataflow =>
  updateNode(graph, nodeId, node => withData(node, expandLayoutData(layout)))

/** Nothing was done with an expand node since it was made. */
export function isUntouchedExpansion(node: DataflowNode): boolean {
  const margins = (['expandLeft', 'expandRight', 'expandTop', 'expandBottom'] as const).some(
    key => (dataNumber(node, key) ?? 0) > 0,
  )
  const isUsed = dataText(node, 'expandTask') !== '' || node.assetId || node.prompt || margins
  return !isUsed
}

export interface Expansion extends Size {
  assetId: Id
  elapsedMs: number
  /** As the node kept it when the work began. */
  taskText: string
  task: ExpandTask
}

/** Puts an enlarged picture on its node; the same graph when the node has gone on to something else. */
export function applyExpandResult(graph: Dataflow, nodeId: Id, result: Expansion): Dataflow {
  const node = indexOf(graph).nodes.get(nodeId)
  const { assetId, width, height, task, elapsedMs } = result
  const isSame = node && dataText(node, 'expandTask') === result.taskText
  if (!isSame || inputAssets(graph, nodeId, 'source')[0] !== task.assetId) return graph
  const data: NodeData = {
    expandTask: null,
    expandClosed: true,
    expandedFromAssetId: task.assetId,
    editOriginalId: task.assetId,
    sourceWidth: width,
    sourceHeight: height,
    generationElapsedMs: elapsedMs,
    editModeName: 'expand',
    imageEditJob: taskText(task),
    generationRequestId: task.requestId,
  }
  const changed = updateNode(graph, nodeId, item =>
    withData(item, data, {
      ...imageDisplaySize(width, height),
      assetId,
      assetIds: [assetId],
      outputRevision: (item.outputRevision ?? 0) + 1,
      status: 'ready',
      error: undefined,
    }),
  )
  return labelImages(markStale(changed, nodeId), [assetId], task.model.label || task.model.id)
}
