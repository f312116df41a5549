import type { Size } from '../model/geometry/box'
import type { Box } from '../model/types'

export interface ComparedImage {
  /** Says what it is, unless that is plain from its place. */
  label?: string
  id: string
  assetId: string
  src: string
  /** On the canvas. */
  width: number
  height: number
  sourceWidth?: number
  sourceHeight?: number
}

/** Where an extended picture holds the picture it was made from, in pixels of the extended one. */
export interface SourcePlacement extends Box {
  sourceId: string
  sourceAssetId: string
}

/** The size of the file when it is known, else what the canvas says. */
export function sizeOf(image: ComparedImage, natural?: Size): Size {
  const first = (...values: (number | undefined)[]) =>
    values.find(value => value !== undefined && value > 0) ?? 1
  return {
    width: first(natural?.width, image.sourceWidth, image.width),
    height: first(natural?.height, image.sourceHeight, image.height),
  }
}

/**
 * The part of the result that shows the source, in fractions, when the result says where that is and the
 * place fits the source's proportions; else null.
 */
export function alignedBox(
  source: ComparedImage,
  sourceSize: Size,
  resultSize: Size,
  placement?: SourcePlacement,
): Box | null {
  if (placement?.sourceId !== source.id || placement.sourceAssetId !== source.assetId) return null
  const { x, y, width, height } = placement
  if (![x, y, width, height].every(Number.isFinite)) return null
  const inside =
    x >= 0 &&
    y >= 0 &&
    width > 0 &&
    height > 0 &&
    x + width <= resultSize.width &&
    y + height <= resultSize.height
  const aspect = sourceSize.width / sourceSize.height
  if (!inside || Math.abs(width / height / aspect - 1) >= 0.001) return null
  return {
    x: x / resultSize.width,
    y: y / resultSize.height,
    width: width / resultSize.width,
    height: height / resultSize.height,
  }
}
