import type { Box, Point } from '../types'

/** One movement of a drawing tool, in pixels of the picture. */
export interface Stroke {
  /** Of the brush; shapes are filled. */
  width: number
  /** A brush stroke without one. Rectangles and ellipses lie between the first and the last point. */
  shape?: 'rectangle' | 'ellipse' | 'lasso'
  /** Adds when absent. */
  operation?: 'add' | 'subtract'
  points: Point[]
}

/** The part of a picture that an edit may change. */
export interface ImageSelection {
  tool: 'rectangle' | 'brush'
  /** Counts for the tool `rectangle`, the strokes for all else. */
  rect: Box | null
  strokes: Stroke[]
}

/** A numbered place on a picture with what is asked for it. */
export interface EditAnnotation extends Point {
  id: string
  /** From 1. */
  index: number
  note: string
}

/** Whether a finished stroke selects anything; a press without a movement still dabs the brush. */
export function isStrokeKept({ shape, points }: Stroke): boolean {
  const [first, last] = [points[0], points.at(-1)]
  if (!first || !last) return false
  if (!shape) return true
  return shape === 'lasso' ? points.length >= 3 : first.x !== last.x && first.y !== last.y
}

export const scaleStroke = (stroke: Stroke, scale: number): Stroke => ({
  ...stroke,
  width: stroke.width * scale,
  points: stroke.points.map(({ x, y }) => ({ x: x * scale, y: y * scale })),
})

/** The distance of a point from the straight line between two others. */
function distance({ x, y }: Point, a: Point, b: Point): number {
  const [dx, dy] = [b.x - a.x, b.y - a.y]
  const length = dx ** 2 + dy ** 2
  const along = length && Math.min(1, Math.max(0, ((x - a.x) * dx + (y - a.y) * dy) / length))
  return Math.hypot(a.x + along * dx - x, a.y + along * dy - y)
}

/** A line with as few points as keep it where it is, give or take `tolerance`. */
function simplify(points: readonly Point[], tolerance: number): Point[] {
  const kept = new Set([0, points.length - 1])
  const parts = [[0, points.length - 1]]
  for (let part = parts.pop(); part; part = parts.pop()) {
    const [from, to] = part
    let [furthest, reach] = [0, tolerance]
    for (let i = from + 1; i < to; i++) {
      const away = distance(points[i], points[from], points[to])
      if (away > reach) [furthest, reach] = [i, away]
    }
    if (furthest === 0) continue
    kept.add(furthest)
    parts.push([from, furthest], [furthest, to])
  }
  return points.filter((_, i) => kept.has(i))
}

/**
 * A stroke as it is stored: in whole pixels and with no more points than it needs. A task has room for few, so `slack`
 * may allow lines that are less exact.
 */
export function compactStroke(stroke: Stroke, slack = 1): Stroke {
  const points = simplify(stroke.points, slack * Math.max(0.5, stroke.width / 40))
  return {
    ...stroke,
    width: Math.max(0.1, Math.round(stroke.width * 10) / 10),
    points: points.map(({ x, y }) => ({ x: Math.round(x), y: Math.round(y) })),
  }
}

/** Characters that drafts and tasks have room for. */
export const longestSelection = 35_000

/** A selection as it is stored, with lines that are as exact as there is room for. Orders send it as a picture. */
export function compactSelection(selection: ImageSelection): ImageSelection {
  let compact = selection
  for (let slack = 2; slack <= 32; slack *= 2) {
    if (JSON.stringify(compact).length <= longestSelection) break
    const strokes = selection.strokes.map(stroke => {
      const thinned = compactStroke(stroke, slack)
      return isStrokeKept(thinned) ? thinned : stroke
    })
    compact = { ...selection, strokes }
  }
  return compact
}
