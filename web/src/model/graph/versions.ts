import { unique } from '../flow/values'
import { CanvasLimits } from '../limits'
import { dataText, withData } from '../nodes/node-data'
import type { Dataflow, DataflowNode, Id, ImageCrop } from '../types'

/** The picture that the edit or the enlargement on a card was made of. */
export const editedFrom = (node: DataflowNode): Id =>
  dataText(node, 'editOriginalId') || dataText(node, 'expandedFromAssetId')

/** What one of a card's pictures was cropped from, and where. */
export const cropOf = (node: DataflowNode, assetId?: Id): ImageCrop | undefined =>
  node.imageCrops?.find(crop => crop.assetId === assetId)

export const cropsAmong = (
  crops: readonly ImageCrop[] | undefined,
  assetIds: readonly Id[],
): ImageCrop[] | undefined => crops?.filter(({ assetId }) => assetIds.includes(assetId))

/** All versions of an image, itself included. */
export function versionsOf(node: DataflowNode, assetId: Id): Id[] {
  return node.imageVersions?.find(group => group.includes(assetId)) ?? [assetId]
}

/** The version groups that still have to do with these images. */
export function versionsAmong(groups: Id[][] | undefined, assetIds: readonly Id[]): Id[][] {
  const kept = new Set(assetIds)
  return (groups ?? []).filter(group => group.some(id => kept.has(id)))
}

/** Shows `newAsset` in place of one image of `list`, as the next version of that image. */
export function replaceVersion(
  node: DataflowNode,
  list: readonly Id[],
  index: number,
  newAsset: Id,
): DataflowNode {
  const old = list[index]
  if (!old || old === newAsset) return node
  const group = versionsOf(node, old)
  const grown = group.includes(newAsset) ? group : [...group, newAsset]
  if (grown.length > CanvasLimits.imageVersions) throw new Error('这张图像已达到 100 个版本')

  const assetIds = unique(list.with(index, newAsset))
  const others = versionsAmong(node.imageVersions, assetIds).filter(item => item !== group)
  return withData(
    node,
    { followInput: false, sourceWidth: null, sourceHeight: null },
    {
      assetId: assetIds[0],
      assetIds,
      activeIndex: assetIds.indexOf(newAsset),
      imageVersions: [...others, grown],
      imageCrops: cropsAmong(node.imageCrops, assetIds),
      outputRevision: (node.outputRevision ?? 0) + 1,
    },
  )
}

const assetData = [
  'editOriginalId',
  'localImageTaskMaskAssetId',
  'localImagePreviewMaskAssetId',
  'localImagePreviewAssetId',
] as const

function nodeAssets(node: DataflowNode): unknown[] {
  return [
    node.assetId,
    node.frameAssetId,
    node.cropAssetId,
    node.thumbnailAssetId,
    ...assetData.map(key => node.data?.[key]),
    ...(node.audioEdit?.segments ?? []).map(segment => segment.sourceAssetId),
    ...(node.assetIds ?? []),
    ...(node.imageVersions ?? []).flat(),
    ...(node.referenceAssetIds ?? []),
    ...(node.selections ?? []).flatMap(({ assetId, sourceAssetId }) => [assetId, sourceAssetId]),
  ]
}

export function usedAssetIds(graph: Dataflow): Set<Id> {
  const ids = [
    ...graph.nodes.flatMap(nodeAssets),
    ...graph.links.map(({ pinnedImageAssetId }) => pinnedImageAssetId),
  ]
  return new Set(ids.filter((id): id is Id => typeof id === 'string' && id !== ''))
}
