import { clamp } from '../limits'
import type { Box, DataflowNode, Id } from '../types'
import { dataText, type NodeData, type NodeDataKey, withData } from './node-data'

/** The rectangle of an image that is worked on, and where it was made from. Kept flat in `data`. */
export interface LocalEditState {
  sourceAssetId?: Id
  sourceWidth?: number
  sourceHeight?: number
  crop?: Box
  featherPercent: number
  variantIndex: number
  stitchedSourceAssetId?: Id
  stitchedEditedAssetId?: Id
  stitchedRectKey?: string
  stitchedFeatherPercent?: number
}

/** What a picture brings along so that results can be pasted back into its source. */
export interface LocalEditRegion {
  sourceAssetId: Id
  cropAssetId: Id
  cropRect: Box
  featherPercent: number
}

/** Of a side, in percent: how far what is edited blends into the picture. */
export const defaultFeather = 5

export const rectKey = ({ x, y, width, height }: Box): string => [x, y, width, height].join()

function readCrop(data: NodeData, width?: number, height?: number) {
  const [x, y] = [data.localEditCropX, data.localEditCropY].map(v => whole(v, 0))
  const [w, h] = [data.localEditCropWidth, data.localEditCropHeight].map(v => whole(v, 1))
  if (x === undefined || y === undefined || !w || !h || !width || !height) return undefined
  return x + w <= width && y + h <= height ? { x, y, width: w, height: h } : undefined
}

const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined)

const whole = (value: unknown, min: number) =>
  Number.isInteger(value) && (value as number) >= min ? (value as number) : undefined

/** Fields that are not valid read as absent. */
export function readLocalEdit(node: DataflowNode): LocalEditState {
  const data = node.data ?? {}
  const feather = data.localEditFeatherPercent
  const sourceWidth = whole(data.localEditSourceWidth, 1)
  const sourceHeight = whole(data.localEditSourceHeight, 1)
  return {
    sourceAssetId: text(data.localEditSourceAssetId),
    sourceWidth,
    sourceHeight,
    crop: readCrop(data, sourceWidth, sourceHeight),
    featherPercent: Number.isFinite(feather)
      ? clamp(Math.round(feather as number), 0, 25)
      : defaultFeather,
    variantIndex: whole(data.localEditVariantIndex, 0) ?? 0,
    stitchedSourceAssetId: text(data.localEditStitchedSourceAssetId),
    stitchedEditedAssetId: text(data.localEditStitchedEditedAssetId),
    stitchedRectKey: text(data.localEditStitchedRectKey),
    stitchedFeatherPercent: whole(data.localEditStitchedFeatherPercent, 0),
  }
}

const keys = {
  sourceAssetId: 'localEditSourceAssetId',
  sourceWidth: 'localEditSourceWidth',
  sourceHeight: 'localEditSourceHeight',
  featherPercent: 'localEditFeatherPercent',
  variantIndex: 'localEditVariantIndex',
  stitchedSourceAssetId: 'localEditStitchedSourceAssetId',
  stitchedEditedAssetId: 'localEditStitchedEditedAssetId',
  stitchedRectKey: 'localEditStitchedRectKey',
  stitchedFeatherPercent: 'localEditStitchedFeatherPercent',
} as const satisfies Record<Exclude<keyof LocalEditState, 'crop'>, NodeDataKey>

/** The `data` keys for the given fields only; an absent value clears its key. */
export function localEditData(state: Partial<LocalEditState>): NodeData {
  const { crop, ...fields } = state
  const data: NodeData = Object.fromEntries(
    Object.entries(fields).map(([field, value]) => [
      keys[field as keyof typeof keys],
      value ?? null,
    ]),
  )
  if (!('crop' in state)) return data
  return {
    ...data,
    localEditCropX: crop?.x ?? null,
    localEditCropY: crop?.y ?? null,
    localEditCropWidth: crop?.width ?? null,
    localEditCropHeight: crop?.height ?? null,
  }
}

/** The region a display node keeps for one of its images. */
export function localEditOf(
  node: DataflowNode,
  assetId: Id | undefined,
): LocalEditRegion | undefined {
  if (!assetId || !node.cropAssetId) return undefined
  const { sourceAssetId, crop, featherPercent } = readLocalEdit(node)
  if (sourceAssetId !== assetId || !crop) return undefined
  return { sourceAssetId, cropAssetId: node.cropAssetId, cropRect: crop, featherPercent }
}

/** Where in which picture an edited region belongs. */
export interface RegionPlace {
  sourceAssetId: Id
  crop: Box
}

type PlacedResult = RegionPlace & { assetId: Id }

const placedResults = (node: DataflowNode): PlacedResult[] =>
  JSON.parse(dataText(node, 'localEditResults') || '[]')

/** Unknown for pictures that were not ordered for a region of this node. */
export const placeOfResult = (node: DataflowNode, assetId: Id): RegionPlace | undefined =>
  placedResults(node).find(result => result.assetId === assetId)

const maxPlacedResults = 50

/** Remembers which region these pictures were made from: by now the node may frame another one. */
export function withPlacedResults(
  node: DataflowNode,
  { sourceAssetId, crop }: RegionPlace,
  assetIds: readonly Id[],
): DataflowNode {
  const results = assetIds.map(assetId => ({ assetId, sourceAssetId, crop }))
  const all = [...results, ...placedResults(node)].slice(0, maxPlacedResults)
  return withData(node, { localEditResults: JSON.stringify(all) })
}

/** Whether the composite of a local-edit node is missing or was made from something else. */
export function needsStitch(
  node: DataflowNode,
  sourceId?: Id,
  editedId?: Id,
  place = readLocalEdit(node).crop,
): boolean {
  const state = readLocalEdit(node)
  if (!sourceId || !editedId || !place || !node.cropAssetId) return false
  if (state.sourceAssetId !== sourceId) return false
  return (
    !node.assetId ||
    state.stitchedSourceAssetId !== sourceId ||
    state.stitchedEditedAssetId !== editedId ||
    state.stitchedRectKey !== rectKey(place) ||
    state.stitchedFeatherPercent !== state.featherPercent
  )
}
