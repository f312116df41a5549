import { CanvasLimits } from '../limits'
import type { Box, Point } from '../types'
import { overlap } from './box'

const gapX = 72
const gapY = 104

/** The place nearest to `box` that keeps its distance from every item; `box` itself when none does. */
export function findFreeSpot(
  items: readonly Box[],
  box: Box,
  minX: number = -CanvasLimits.coordinate,
): Point {
  const isFree = ({ x, y }: Point) =>
    x >= minX &&
    x <= CanvasLimits.coordinate &&
    Math.abs(y) <= CanvasLimits.coordinate &&
    items.every(
      item =>
        x >= item.x + item.width + gapX ||
        x + box.width + gapX <= item.x ||
        y >= item.y + item.height + gapY ||
        y + box.height + gapY <= item.y,
    )
  const wanted = { x: box.x, y: box.y }
  if (isFree(wanted)) return wanted

  const distance = ({ x, y }: Point) => Math.hypot(x - box.x, y - box.y)
  const candidates = items
    .flatMap(item => [
      { x: item.x + item.width + gapX, y: box.y },
      { x: item.x - gapX - box.width, y: box.y },
      { x: box.x, y: item.y + item.height + gapY },
      { x: box.x, y: item.y - gapY - box.height },
    ])
    .sort((a, b) => distance(a) - distance(b))
  return candidates.find(isFree) ?? wanted
}

/** Where `box` is wanted, or the nearest free spot that is not further left when something lies there. */
export function keepClear(items: readonly Box[], box: Box): Point {
  const isTaken = items.some(item => overlap(item, box))
  return isTaken ? findFreeSpot(items, box, box.x) : { x: box.x, y: box.y }
}
