import type { Box, Point } from '../types'

const tolerance = 0.01

/** Drops repeated points and those that lie on the line of their neighbours. */
export function simplify(points: readonly Point[]): Point[] {
  const kept: Point[] = []
  for (const point of points) {
    const last = kept.at(-1)
    if (last && last.x === point.x && last.y === point.y) continue
    const before = kept.at(-2)
    if (last && before) {
      const cross =
        (last.x - before.x) * (point.y - last.y) - (last.y - before.y) * (point.x - last.x)
      if (Math.abs(cross) <= tolerance) kept.pop()
    }
    kept.push(point)
  }
  return kept
}

/** How round the corner between two stretches of these lengths is drawn. */
export function cornerRadius(before: number, after: number): number {
  const straight = Math.min(12, before / 3, after / 3)
  return Math.min(16, (before - straight) / 2, (after - straight) / 2)
}

/** All stretches with corners run along an axis. */
const distance = (a: Point, b: Point) => Math.abs(b.x - a.x) + Math.abs(b.y - a.y)

const rounded = (value: number) => Math.round(value * 100) / 100

export const pathPoint = ({ x, y }: Point) => `${rounded(x)} ${rounded(y)}`

function towards(from: Point, to: Point, length: number): Point {
  const share = length / distance(from, to)
  return { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share }
}

/** An SVG path through simplified points with rounded corners. */
export function polylinePath(points: readonly Point[], radius?: number): string {
  let path = `M${pathPoint(points[0])}`
  for (let i = 1; i < points.length - 1; i++) {
    const [before, corner, after] = [points[i - 1], points[i], points[i + 1]]
    const r = radius ?? cornerRadius(distance(before, corner), distance(corner, after))
    path +=
      r > 0
        ? `L${pathPoint(towards(corner, before, r))}Q${pathPoint(corner)} ${pathPoint(towards(corner, after, r))}`
        : `L${pathPoint(corner)}`
  }
  return `${path}L${pathPoint(points[points.length - 1])}`
}

/** Whether a stretch runs through the inside of a box. A slanted one always counts. */
export function passesThrough(a: Point, b: Point, box: Box): boolean {
  if (a.x !== b.x && a.y !== b.y) return true
  const right = box.x + box.width
  const bottom = box.y + box.height
  const inX = Math.min(Math.max(a.x, b.x), right) - Math.max(Math.min(a.x, b.x), box.x)
  const inY = Math.min(Math.max(a.y, b.y), bottom) - Math.max(Math.min(a.y, b.y), box.y)
  if (a.y === b.y) return inX > tolerance && a.y > box.y + tolerance && a.y < bottom - tolerance
  return inY > tolerance && a.x > box.x + tolerance && a.x < right - tolerance
}

/**
 * Whether the curve that rounds a corner touches a box that its two stretches miss. Seen from the
 * corner, the curve holds the points with √along + √across = √radius.
 */
function curveTouches(before: Point, corner: Point, after: Point, radius: number, box: Box) {
  const side = (a: number, b: number) => Math.sign(a - b)
  const dx = side(before.x, corner.x) || side(after.x, corner.x)
  const dy = side(before.y, corner.y) || side(after.y, corner.y)
  const nearX = dx > 0 ? box.x - corner.x : corner.x - (box.x + box.width)
  const nearY = dy > 0 ? box.y - corner.y : corner.y - (box.y + box.height)
  const isBehind = nearX + box.width <= 0 || nearY + box.height <= 0
  if (isBehind) return false
  return (
    Math.sqrt(Math.max(0, nearX)) + Math.sqrt(Math.max(0, nearY)) < Math.sqrt(radius) - tolerance
  )
}

/** Whether simplified points keep out of the boxes and every corner has at least this radius. */
export function isClear(
  points: readonly Point[],
  boxes: readonly Box[],
  smallestRadius: number,
): boolean {
  for (let i = 1; i < points.length; i++) {
    if (boxes.some(box => passesThrough(points[i - 1], points[i], box))) return false
  }
  for (let i = 1; i < points.length - 1; i++) {
    const [before, corner, after] = [points[i - 1], points[i], points[i + 1]]
    const radius = cornerRadius(distance(before, corner), distance(corner, after))
    if (radius < smallestRadius) return false
    if (boxes.some(box => curveTouches(before, corner, after, radius, box))) return false
  }
  return true
}
