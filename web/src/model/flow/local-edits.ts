import { needsStitch, readLocalEdit, rectKey } from '../nodes/local-edit'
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
  /** What came back for the region; one of them is put into the source. */
  editedIds: Id[]
  variantIndex: number
  /** The source with the edited region; it may be made from something older. */
  compositeId?: Id
  /** Missing while the composite is what it should be. */
  stitch?: Stitch
}

export function localEditWork(graph: Dataflow, node: DataflowNode): LocalEditWork {
  const [sourceId] = inputAssets(graph, node.id, 'source') as (Id | undefined)[]
  const editedIds = inputAssets(graph, node.id, 'edited')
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
  if (!sourceId || !editedId || !crop || !needsStitch(node, sourceId, editedId)) return work
  const key = [sourceId, editedId, rectKey(crop), featherPercent].join(':')
  return { ...work, stitch: { key, sourceId, editedId, crop, featherPercent } }
}
