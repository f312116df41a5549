import { type ExpandLayout, expandLayoutData } from '../edits/expand-layout'
import type { ExpandTask } from '../edits/tasks'
import { indexOf } from '../flow/graph-index'
import { portValue } from '../flow/values'
import { cardWidth, pictureRoom } from '../geometry/cards'
import { placeBeside } from '../geometry/free-spot'
import type { Measures } from '../geometry/items'
import { hasPicture, newNode } from '../nodes/kinds'
import { dataNumber, dataText, withData } from '../nodes/node-data'
import type { Dataflow, DataflowLink, DataflowNode, Id } from '../types'
import { hasRoomFor, type NewIds, updateNode } from './edit'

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
        },
        { prompt: task.description },
      )
    : node
  return { ...graph, nodes: [...graph.nodes, added], links: [...graph.links, link] }
}

/** Keeps this picture the node's source, whatever lies on top of the card that it comes from. */
export function pinExpandSource(graph: Dataflow, nodeId: Id, assetId: Id): Dataflow {
  const link = expandSource(graph, nodeId)
  if (!link || link.pinnedImageAssetId === assetId) return graph
  const pinned = { ...link, pinnedImageAssetId: assetId }
  return { ...graph, links: graph.links.map(item => (item === link ? pinned : item)) }
}

export const keepExpandLayout = (graph: Dataflow, nodeId: Id, layout: ExpandLayout): Dataflow =>
  updateNode(graph, nodeId, node => withData(node, expandLayoutData(layout)))

/** Nothing was done with an expand node since it was made. */
export function isUntouchedExpansion(node: DataflowNode): boolean {
  const margins = (['expandLeft', 'expandRight', 'expandTop', 'expandBottom'] as const).some(
    key => (dataNumber(node, key) ?? 0) > 0,
  )
  return !(margins || node.assetId || node.prompt || dataText(node, 'imageEditJob'))
}
