import {
  needsStitch,
  placeOfResult,
  type RegionPlace,
  readLocalEdit,
  rectKey,
} from '../nodes/local-edit'
import type { Box, Dataflow, DataflowNode, Id } from '../types'
import { inputAssets } from './values'

/** An edited picture that has to be put into its source again. */
export interface Stitch {
  /** The same for the same result. */
  key: string
  sourceId: Id
  editedId: Id
  crop: Box
  featherPercent: number
}

/** What a local-edit node works on, as its wires and its own data stand. */
export interface LocalEditWork {
  sourceId?: Id
  /** The region of this source; missing until it was framed. */
  crop?: Box
  featherPercent: number
  /** What came back for regions of the source; one of them is put into it. */
  editedIds: Id[]
  variantIndex: number
  /** The source with the edited region; it may be made from something older. */
  compositeId?: Id
  /** Missing while the composite is what it should be. */
  stitch?: Stitch
}

/** A region as it was when a node gave it on to be edited. */
export interface GivenRegion extends RegionPlace {
  nodeId: Id
}

/** The first of these pictures that is the region of a local-edit node. */
export function givenRegion(graph: Dataflow, assetIds: readonly Id[]): GivenRegion | undefined {
  const node = graph.nodes.find(
    ({ kind, cropAssetId }) =>
      kind === 'image-local-edit' && cropAssetId && assetIds.includes(cropAssetId),
  )
  const { sourceAssetId, crop } = node ? readLocalEdit(node) : {}
  return node && sourceAssetId && crop ? { nodeId: node.id, sourceAssetId, crop } : undefined
}

export function localEditWork(graph: Dataflow, node: DataflowNode): LocalEditWork {
  const [sourceId] = inputAssets(graph, node.id, 'source') as (Id | undefined)[]
  const placeOf = (editedId: Id) => placeOfResult(node, editedId)
  const editedIds = inputAssets(graph, node.id, 'edited').filter(
    id => (placeOf(id)?.sourceAssetId ?? sourceId) === sourceId,
  )
  const state = readLocalEdit(node)
  const isFramed = sourceId !== undefined && state.sourceAssetId === sourceId && node.cropAssetId
  const crop = isFramed ? state.crop : undefined
  const variantIndex = Math.max(0, Math.min(state.variantIndex, editedIds.length - 1))
  const editedId = editedIds[variantIndex] as Id | undefined
  const { featherPercent } = state
  const work: LocalEditWork = {
    sourceId,
    crop,
    featherPercent,
    editedIds,
    variantIndex,
    compositeId: sourceId && state.stitchedSourceAssetId === sourceId ? node.assetId : undefined,
  }
  if (!sourceId || !editedId || !crop) return work
  // Another part may be framed by now.
  const place = placeOf(editedId)?.crop ?? crop
  if (!needsStitch(node, sourceId, editedId, place)) return work
  const key = [sourceId, editedId, rectKey(place), featherPercent].join(':')
  return { ...work, stitch: { key, sourceId, editedId, crop: place, featherPercent } }
}
