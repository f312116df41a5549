import type { Box, Id, Point } from '../types'

/** A node, note or group frame as the layout tools see it. */
export interface Item extends Box {
  id: Id
}

export interface Size {
  width: number
  height: number
}

/** The smallest box around all, at least 1 wide and high; undefined around nothing. */
export function boundsOf(boxes: Iterable<Box>): Box | undefined {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const box of boxes) {
    left = Math.min(left, box.x)
    top = Math.min(top, box.y)
    right = Math.max(right, box.x + box.width)
    bottom = Math.max(bottom, box.y + box.height)
  }
  if (left === Infinity) return undefined
  return { x: left, y: top, width: Math.max(1, right - left), height: Math.max(1, bottom - top) }
}

export function overlap(a: Box, b: Box): boolean {
  return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height
}

/** Whether a point lies in a box or on its edge. */
export const holds = ({ x, y, width, height }: Box, point: Point): boolean =>
  point.x >= x && point.x <= x + width && point.y >= y && point.y <= y + height

export const samePoint = (a: Point, b: Point) => a.x === b.x && a.y === b.y

export const sameBox = (a: Box, b: Box) =>
  samePoint(a, b) && a.width === b.width && a.height === b.height

export function boxBetween(a: Point, b: Point): Box {
  return {
    x: Math.min(a.x, b.x),
    y: Math.min(a.y, b.y),
    width: Math.abs(a.x - b.x),
    height: Math.abs(a.y - b.y),
  }
}

/** Near enough for one picture to be laid over the other. */
export const hasSameShape = (one: Size, other: Size): boolean =>
  Math.abs(Math.log((one.width * other.height) / (one.height * other.width))) <= 0.025
