import { indexOf } from '../flow/graph-index'
import { shownAssets } from '../flow/values'
import type { Size } from '../geometry/box'
import { CanvasLimits, clampPlace } from '../limits'
import { withData } from '../nodes/node-data'
import { cutText } from '../text'
import type { AudioEdit, Dataflow, DataflowLink, DataflowNode, Id, ImageCrop } from '../types'
import { hasRoomFor, markStale, updateNode } from './edit'
import { editedFrom, replaceVersion } from './versions'

/** Shows a new version of one of a card's pictures in its place; the same graph when that picture is gone. */
export function replaceImage(
  graph: Dataflow,
  nodeId: Id,
  oldAsset: Id,
  newAsset: Id,
  { width, height }: Size,
): Dataflow {
  const changed = updateNode(graph, nodeId, node => {
    const shown = shownAssets(graph, node)
    const replaced = replaceVersion(node, shown, shown.indexOf(oldAsset), newAsset)
    if (replaced === node) return node
    return withData(replaced, { sourceWidth: width, sourceHeight: height })
  })
  if (changed === graph) return graph
  const { nodes } = indexOf(changed)
  const follows = ({ from, to, pinnedImageAssetId }: DataflowLink) => {
    if (from.nodeId !== nodeId || pinnedImageAssetId !== oldAsset) return false
    // What was enlarged stays with the picture that it was made of.
    const target = nodes.get(to.nodeId)
    return !target || editedFrom(target) !== oldAsset
  }
  const links = changed.links.map(link =>
    follows(link) ? { ...link, pinnedImageAssetId: newAsset } : link,
  )
  return markStale({ ...changed, links }, nodeId)
}

/** Shows a crop in the place of one of a card's pictures, or again all of the picture that it was cropped from. */
export function cropImage(graph: Dataflow, nodeId: Id, oldAsset: Id, crop: ImageCrop): Dataflow {
  const changed = replaceImage(graph, nodeId, oldAsset, crop.assetId, crop)
  if (changed === graph || crop.assetId === crop.sourceAssetId) return changed
  return updateNode(changed, nodeId, node => ({
    ...node,
    imageCrops: [...(node.imageCrops ?? []), crop],
  }))
}

const copyGap = 40

/**
 * Stores what is kept of a node's sound in the node, or in a copy of it with the id `copyId`. Saving the same copy
 * once more changes that copy.
 */
export function applyAudioEdit(
  graph: Dataflow,
  nodeId: Id,
  edit: AudioEdit,
  copyId?: Id,
): Dataflow {
  const { nodes } = indexOf(graph)
  const node = nodes.get(nodeId)
  if (!node) throw new Error('音频节点已不存在')
  const { sourceAssetId } = edit.segments[0]
  const shown = shownAssets(graph, node)
  const assetIds = !copyId && shown.includes(sourceAssetId) ? shown : [sourceAssetId]
  const edited = withData(
    node,
    { followInput: false },
    {
      assetId: assetIds[0],
      assetIds,
      activeIndex: assetIds.indexOf(sourceAssetId),
      audioEdit: edit,
      transcript: undefined,
      outputRevision: (node.outputRevision ?? 0) + 1,
    },
  )
  if (!copyId)
    return markStale(
      updateNode(graph, nodeId, () => edited),
      nodeId,
    )
  if (nodes.has(copyId)) {
    return markStale(
      updateNode(graph, copyId, copy => ({ ...copy, audioEdit: edit })),
      copyId,
    )
  }
  if (!hasRoomFor(graph, { nodes: 1 })) throw new Error('画布节点已达到上限')
  const copy: DataflowNode = {
    ...edited,
    ...clampPlace({ x: node.x + node.width + copyGap, y: node.y }),
    id: copyId,
    title: cutText(`${node.title || '音频'} · 编辑`, CanvasLimits.titleLength),
    sourceNodeId: undefined,
  }
  return { ...graph, nodes: [...graph.nodes, copy] }
}
