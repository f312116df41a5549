import type { ImageSelection, Stroke } from '../model/edits/selection'
import { boxBetween, type Size } from '../model/geometry/box'
import type { Box, Point } from '../model/types'
import { emptyMask, type Mask, selectedBox } from './mask'

type Span = readonly [left: number, right: number]
type Operation = Stroke['operation']

/** Each row of pixels is looked at in so many places, for smooth edges. */
const rowParts = 4

/**
 * Fills a shape that lies between two heights. `spansAt` tells what of it a horizontal line crosses. Where strokes lie
 * over each other the stronger one counts, so that a line drawn in pieces has no seams.
 */
function fillSpans(
  { width, height, data }: Mask,
  [top, bottom]: Span,
  operation: Operation,
  spansAt: (y: number) => readonly Span[],
): void {
  // How much the coverage changes from one pixel to the next.
  const steps = new Float32Array(width + 2)
  const step = (x: number, amount: number) => {
    const at = Math.min(width, Math.max(0, x))
    const pixel = Math.floor(at)
    steps[pixel] += (1 - (at - pixel)) * amount
    steps[pixel + 1] += (at - pixel) * amount
  }
  const last = Math.min(height, Math.ceil(bottom))
  for (let y = Math.max(0, Math.floor(top)); y < last; y++) {
    let [from, to] = [width, 0]
    for (let part = 0; part < rowParts; part++) {
      const line = y + (part + 0.5) / rowParts
      if (line < top || line > bottom) continue
      for (const [left, right] of spansAt(line)) {
        step(left, 1 / rowParts)
        step(right, -1 / rowParts)
        from = Math.min(from, Math.max(0, Math.floor(left)))
        to = Math.max(to, Math.min(width, Math.ceil(right)))
      }
    }
    let covered = 0
    for (let x = from; x < to; x++) {
      covered += steps[x]
      const strength = Math.min(255, Math.round(covered * 255))
      const i = y * width + x
      data[i] =
        operation === 'subtract' ? Math.min(data[i], 255 - strength) : Math.max(data[i], strength)
    }
    steps.fill(0, from, to + 2)
  }
}

function fillRectangle(mask: Mask, { x, y, width, height }: Box, operation: Operation): void {
  fillSpans(mask, [y, y + height], operation, () => [[x, x + width]])
}

function fillEllipse(mask: Mask, { x, y, width, height }: Box, operation: Operation): void {
  if (width === 0 || height === 0) return
  const [middle, radius] = [x + width / 2, height / 2]
  fillSpans(mask, [y, y + height], operation, line => {
    const half = (width / 2) * Math.sqrt(Math.max(0, 1 - ((line - y - radius) / radius) ** 2))
    return [[middle - half, middle + half]]
  })
}

/** Fills a closed outline, also where it runs around a place twice. */
function fillOutline(mask: Mask, points: readonly Point[], operation: Operation): void {
  const sides = points.map((a, i): [Point, Point] => [a, points[(i + 1) % points.length]])
  const heights = points.map(({ y }) => y)
  fillSpans(mask, [Math.min(...heights), Math.max(...heights)], operation, line => {
    const crossings = sides
      .filter(([a, b]) => a.y <= line !== b.y <= line)
      .map(([a, b]) => ({
        x: a.x + ((line - a.y) / (b.y - a.y)) * (b.x - a.x),
        turn: a.y < b.y ? 1 : -1,
      }))
      .sort((a, b) => a.x - b.x)
    let turns = 0
    return crossings.flatMap(({ x, turn }, i): Span[] => {
      turns += turn
      return turns === 0 ? [] : [[x, crossings[i + 1]?.x ?? x]]
    })
  })
}

/** One straight piece of a brush stroke with round ends; a dab when both points are the same. */
export function drawSegment(
  mask: Mask,
  a: Point,
  b: Point,
  width: number,
  operation?: Operation,
): void {
  const radius = width / 2
  const length = Math.hypot(b.x - a.x, b.y - a.y)
  // From the middle of the stroke to its edge.
  const side =
    length > 0
      ? { x: (-(b.y - a.y) / length) * radius, y: ((b.x - a.x) / length) * radius }
      : { x: 0, y: 0 }
  const corners = [
    { x: a.x + side.x, y: a.y + side.y },
    { x: b.x + side.x, y: b.y + side.y },
    { x: b.x - side.x, y: b.y - side.y },
    { x: a.x - side.x, y: a.y - side.y },
  ]
  const reach: Span = [Math.min(a.y, b.y) - radius, Math.max(a.y, b.y) + radius]
  fillSpans(mask, reach, operation, line => {
    let [left, right] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]
    const include = (from: number, to: number) => {
      left = Math.min(left, from)
      right = Math.max(right, to)
    }
    for (const { x, y } of [a, b]) {
      const half = Math.sqrt(radius ** 2 - (line - y) ** 2)
      if (half >= 0) include(x - half, x + half)
    }
    for (let i = 0; i < 4; i++) {
      const [c, d] = [corners[i], corners[(i + 1) % 4]]
      if (c.y <= line === d.y <= line) continue
      const x = c.x + ((line - c.y) / (d.y - c.y)) * (d.x - c.x)
      include(x, x)
    }
    return left < right ? [[left, right]] : []
  })
}

/** Adds what a tool has drawn to a mask, or takes it away. Changes the mask. */
export function drawStroke(mask: Mask, { width, shape, operation, points }: Stroke): void {
  const [first, last] = [points[0], points.at(-1)]
  if (!first || !last) return
  if (shape === 'rectangle') fillRectangle(mask, boxBetween(first, last), operation)
  else if (shape === 'ellipse') fillEllipse(mask, boxBetween(first, last), operation)
  else if (shape === 'lasso') fillOutline(mask, points, operation)
  else {
    const ends = points.length > 1 ? points.slice(1) : points
    for (const [i, end] of ends.entries()) drawSegment(mask, points[i], end, width, operation)
  }
}

/** What a selection covers. */
export function rasterizeSelection(size: Size, { tool, rect, strokes }: ImageSelection): Mask {
  const mask = emptyMask(size)
  if (tool === 'rectangle' && rect) fillRectangle(mask, rect, 'add')
  else for (const stroke of strokes) drawStroke(mask, stroke)
  return mask
}

/** The selection with the surroundings of every mark. */
export function selectionMask(
  size: Size,
  selection: ImageSelection,
  marks: readonly Point[] = [],
): Mask {
  const mask = rasterizeSelection(size, selection)
  const radius = Math.max(24, Math.min(size.width, size.height) * 0.045)
  for (const mark of marks) drawSegment(mask, mark, mark, radius * 2)
  if (!selectedBox(mask)) throw new Error('请先框选或涂抹要修改的区域')
  return mask
}
