import type { Box, Point } from '../types'
import { isClear, simplify } from './polyline'

const stubLength = 36
const fullRadius = 12
const bendCost = 180

const spans = (box: Box, y: number) => y > box.y && y < box.y + box.height

/** How far a wire can leave to the right before it meets the box. */
function freeRight(from: Point, box: Box | undefined): number {
  const isAhead = box && spans(box, from.y) && box.x + box.width > from.x
  return isAhead ? Math.max(0, box.x - from.x) : Infinity
}

/** How far back to the left of an input a wire can come from. */
function freeLeft(to: Point, box: Box | undefined): number {
  const isBehind = box && spans(box, to.y) && box.x < to.x
  return isBehind ? Math.max(0, to.x - box.x - box.width) : Infinity
}

/** The lines along which a detour may run: x values for `side` 'x', y values for 'y'. */
function detourLines(side: 'x' | 'y', ends: number[], boxes: readonly Box[]): Set<number> {
  const length = side === 'x' ? 'width' : 'height'
  const lines = new Set<number>()
  for (const box of boxes) lines.add(box[side] - 24).add(box[side] + box[length] + 24)
  for (const end of ends) lines.add(end - 48).add(end + 48)
  return lines
}

/**
 * The cheapest clear way from `a` to `b` that does not turn back before `fromX` or after `toX`. Every
 * way tried runs right to `x1`, up or down to `y`, across to `x2`, and up or down to `b`.
 */
function search(
  a: Point,
  fromX: number,
  toX: number,
  b: Point,
  boxes: readonly Box[],
  smallestRadius: number,
): Point[] | undefined {
  let best: Point[] | undefined
  let bestCost = Infinity
  const consider = (x1: number, y: number, x2: number) => {
    const bends = (y === a.y ? 0 : 2) + (y === b.y ? 0 : 2)
    if (x2 < x1 && bends < 4) return // it would lie on its own line
    const across = x1 - a.x + Math.abs(x2 - x1) + b.x - x2
    const cost = across + Math.abs(y - a.y) + Math.abs(b.y - y) + bends * bendCost
    if (cost >= bestCost) return
    const path = simplify([a, { x: x1, y: a.y }, { x: x1, y }, { x: x2, y }, { x: x2, y: b.y }, b])
    if (!isClear(path, boxes, smallestRadius)) return
    best = path
    bestCost = cost
  }

  const xs = detourLines('x', [fromX, toX], boxes)
  const ys = detourLines('y', [a.y, b.y], boxes)
  for (const x of xs) if (x >= fromX && x <= toX) consider(x, b.y, x)
  for (const y of ys) consider(fromX, y, toX)
  for (const y of ys) {
    for (const x of xs) {
      if (x > fromX) consider(x, y, toX)
      if (x < toX) consider(fromX, y, x)
    }
  }
  return best
}

/**
 * The corners of a wire that leaves `a` to the right and enters `b`, which does not lie further right,
 * from the left. It runs around both cards when they are given; undefined when there is no way.
 */
export function routeWire(a: Point, b: Point, source?: Box, target?: Box): Point[] | undefined {
  const boxes = source && target ? [source, target] : []
  const stub = source ? Math.max(0, Math.min(stubLength, freeLeft(b, source) - 8)) : 0
  const entry = b.x - stub
  const wanted = Math.max(40, Math.min(240, 0.45 * Math.hypot(entry - a.x, b.y - a.y)))
  const [right, left] = [freeRight(a, target), freeLeft(b, source)]
  const leg = Math.min(wanted, right, left - stub)
  const route = search(a, a.x + leg, entry - leg, b, boxes, fullRadius)
  if (route || boxes.length === 0) return route

  // The cards stand too close for full corners: leave with what room there is.
  const nearA = a.x + Math.max(0, Math.min(stubLength, right - 1))
  const nearB = b.x - Math.max(0, Math.min(stubLength, left - 1))
  return (
    search(a, nearA, nearB, b, boxes, fullRadius) ??
    search(a, nearA, nearB, b, boxes, Math.min(fullRadius, right / 6, left / 6))
  )
}
