import * as v from 'valibot'
import { whole } from '../document/schema-values'
import type { Size } from '../geometry/box'
import { readLocalEdit } from '../nodes/local-edit'
import { dataText } from '../nodes/node-data'
import type { DataflowNode, Id } from '../types'
import type { EditAnnotation, ImageSelection } from './selection'
import { annotations, name, percent, selection } from './stored-parts'
import { parsed, previewTaskOf } from './tasks'

/** What was selected on one picture of a node, for the next edit of it. */
export interface LocalSelection extends Size {
  sourceAssetId: Id
  featherPercent: number
  selection: ImageSelection
  annotations: EditAnnotation[]
}

/** A result that is paid and not adopted yet, with what it was made from. */
export interface LocalPreview extends LocalSelection {
  assetId: Id
  maskAssetId: Id
}

export const storedSelection = v.object({
  sourceAssetId: name,
  width: whole(1),
  height: whole(1),
  featherPercent: percent,
  selection,
  annotations: v.optional(annotations, []),
})
const storedPreview = v.object({ ...storedSelection.entries, assetId: name, maskAssetId: name })

/** Marks outside of the picture are dropped; the rest stays. */
export function onPicture<T extends LocalSelection>(found: T, assetId: Id): T | undefined {
  const isInside = ({ x, y }: EditAnnotation) => x < found.width && y < found.height
  if (found.sourceAssetId !== assetId) return undefined
  return { ...found, annotations: found.annotations.filter(isInside) }
}

/** The result that waits to be adopted for a picture. What is damaged counts as nothing. */
export function localPreviewOf(node: DataflowNode, assetId: Id): LocalPreview | undefined {
  const found = v.safeParse(storedPreview, parsed(dataText(node, 'localImagePreview')))
  return found.success ? onPicture(found.output, assetId) : undefined
}

/** What was selected on a picture last; a region that is worked on counts as a rectangle. */
export function localSelectionOf(node: DataflowNode, assetId: Id): LocalSelection | undefined {
  const found = v.safeParse(storedSelection, parsed(dataText(node, 'localImageSelection')))
  if (found.success) return onPicture(found.output, assetId)
  const { sourceAssetId, sourceWidth, sourceHeight, crop, featherPercent } = readLocalEdit(node)
  if (sourceAssetId !== assetId || !sourceWidth || !sourceHeight || !crop) return undefined
  return {
    sourceAssetId,
    width: sourceWidth,
    height: sourceHeight,
    featherPercent,
    selection: { tool: 'rectangle', rect: crop, strokes: [] },
    annotations: [],
  }
}

/** The selection that a card shows over a picture: of the order under way, of its result, or the last one. */
export function shownSelection(
  node: DataflowNode,
  assetId: Id,
): (Size & { selection: ImageSelection }) | undefined {
  return (
    previewTaskOf(node, assetId) ?? localPreviewOf(node, assetId) ?? localSelectionOf(node, assetId)
  )
}
