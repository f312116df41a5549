import type { Box, Point, WireStyle } from '../types'
import { passesThrough, pathPoint, polylinePath, simplify } from './polyline'
import { routeWire } from './wire-route'

function curve(a: Point, b: Point): string {
  const dx = Math.abs(b.x - a.x)
  const dy = Math.abs(b.y - a.y)
  const h = Math.min(240, Math.max(dx * 0.5, Math.min(140, dx * 0.36 + dy * 0.28)))
  const [start, end] = [pathPoint({ x: a.x + h, y: a.y }), pathPoint({ x: b.x - h, y: b.y })]
  return `M${pathPoint(a)}C${start} ${end} ${pathPoint(b)}`
}

function angular(a: Point, b: Point, source: Box, target: Box): string {
  if (a.x < b.x) {
    const middle = (a.x + b.x) / 2
    const corners = simplify([a, { x: middle, y: a.y }, { x: middle, y: b.y }, b])
    const isFree = corners.every(
      (point, i) =>
        i === 0 || ![source, target].some(box => passesThrough(corners[i - 1], point, box)),
    )
    const radius = Math.min(32, (b.x - a.x) * 0.35, Math.abs(b.y - a.y) * 0.44)
    if (isFree) return polylinePath(corners, radius)
  }
  const route = routeWire(a, b, source, target) ?? routeWire(a, b)
  return polylinePath(route ?? [a, b])
}

/** The SVG path of a wire from an output to an input, around the cards at its ends. */
export function wirePath(
  style: WireStyle | undefined,
  output: Point,
  input: Point,
  source: Box,
  target: Box,
): string {
  return style === 'rounded' ? angular(output, input, source, target) : curve(output, input)
}
