import { CanvasLimits, clampPlace } from '../limits'
import type { Box, Dataflow, DataflowNode, Point } from '../types'
import { overlap, type Size } from './box'
import { cardBox } from './cards'
import { layoutItems, type Measures } from './items'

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

/** `box` itself where nothing lies, else the next place below all that is in its way. */
export function placeBelow(items: readonly Box[], box: Box): Point {
  const taken = items.filter(item => overlap(item, box))
  if (taken.length === 0) return { x: box.x, y: box.y }
  const y = Math.max(...taken.map(item => item.y + item.height)) + gapY
  return placeBelow(items, { ...box, y })
}

/**
 * The place for something new that is wanted at `box`: there, or the nearest free spot that is not further left when
 * something lies there already. Whatever the user does not place himself goes through here.
 */
export function clearPlace(graph: Dataflow, box: Box, measures?: Measures): Point {
  const items = layoutItems(graph, measures)
  const isTaken = items.some(item => overlap(item, box))
  return clampPlace(isTaken ? findFreeSpot(items, box, box.x) : box)
}

/** The place for something new that belongs to the right of a card. */
export function placeBeside(
  graph: Dataflow,
  node: DataflowNode,
  size: Size,
  measures?: Measures,
  gap = 80,
): Point {
  const { x, y, width } = cardBox(graph, node, measures?.sizes, measures?.pictures)
  return clearPlace(graph, { x: x + width + gap, y, ...size }, measures)
}
