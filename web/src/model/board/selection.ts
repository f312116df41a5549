import type { BoardItem } from '../document/board-schema'
import { boundsOf, type Size } from '../geometry/box'
import { clamp } from '../limits'
import type { Box, Id, Point } from '../types'

export type MaskPath = NonNullable<BoardItem['maskPaths']>[number]

/** Smaller areas are no use to a model, and smaller pictures take no selection. */
export const leastSide = 16
const maxPoints = 3000
const nearest = 2
export const featherSteps = [0, 2, 4, 8, 16, 32, 64]

export const pictureSize = ({ sourceWidth = 0, sourceHeight = 0 }: BoardItem): Size => ({
  width: sourceWidth,
  height: sourceHeight,
})

export const canSelect = (item: BoardItem): boolean =>
  Math.min(item.sourceWidth ?? 0, item.sourceHeight ?? 0) >= leastSide

/** Adds a point unless it lies too near to the last one or the path is full. */
export function extendPath(points: readonly Point[], point: Point): readonly Point[] {
  const last = points.at(-1)
  const isNear = last && Math.hypot(point.x - last.x, point.y - last.y) < nearest
  return isNear || points.length >= maxPoints ? points : [...points, point]
}

/** Whole pixels inside the picture, at least 16 each way. */
export function fitArea(area: Box, { width, height }: Size): Box {
  const span = (start: number, length: number, whole: number) => {
    const first = clamp(Math.floor(start), 0, whole - leastSide)
    const last = clamp(Math.ceil(start + length), first + leastSide, whole)
    return [first, last - first]
  }
  const [x, w] = span(area.x, area.width, width)
  const [y, h] = span(area.y, area.height, height)
  return { x, y, width: w, height: h }
}

function boxOfPath({ points, shape, size }: MaskPath): Box | undefined {
  const width = shape === 'brush' ? size : 0
  return boundsOf(
    points.map(({ x, y }) => ({ x: x - width / 2, y: y - width / 2, width, height: width })),
  )
}

const unselected = {
  selection: undefined,
  baseSelection: undefined,
  selectionBase: undefined,
  rasterMaskAssetId: undefined,
  maskPaths: undefined,
} as const

export const clearSelection = (item: BoardItem): BoardItem => ({ ...item, ...unselected })

/** Selects a rectangle, as the ground that paths are added to and taken from. */
export function selectArea(item: BoardItem, area: Box): BoardItem {
  const selection = fitArea(area, pictureSize(item))
  return { ...item, ...unselected, selection, baseSelection: selection, selectionBase: 'rect' }
}

/** Adds a path, or takes it away from what is selected. */
export function addPath(item: BoardItem, path: MaskPath): BoardItem {
  if (path.mode === 'subtract' && !item.selection) return item
  const maskPaths = [...(item.maskPaths ?? []), path].slice(0, 100)
  const areas = [
    item.baseSelection,
    // A mask that was recognised has no other box than that of the selection.
    item.rasterMaskAssetId ? item.selection : undefined,
    ...maskPaths.filter(({ mode }) => mode === 'add').map(boxOfPath),
  ]
  const bounds = boundsOf(areas.filter(area => area !== undefined))
  return {
    ...item,
    maskPaths,
    selectionBase: item.baseSelection ? 'rect' : 'empty',
    selection: bounds && fitArea(bounds, pictureSize(item)),
  }
}

/** Takes what was recognised in place of the selection; nothing is left when there is no mask. */
export const selectMask = (
  item: BoardItem,
  mask: { selection: Box | null; rasterMaskAssetId: Id | null },
): BoardItem =>
  mask.selection && mask.rasterMaskAssetId
    ? {
        ...item,
        ...unselected,
        selection: fitArea(mask.selection, pictureSize(item)),
        rasterMaskAssetId: mask.rasterMaskAssetId,
        selectionBase: 'empty',
      }
    : clearSelection(item)
