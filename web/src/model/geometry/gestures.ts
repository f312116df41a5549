import { CanvasLimits, clamp } from '../limits'
import type { Box, Id, Point } from '../types'
import { boxBetween, type Item, overlap, type Size } from './box'

/**
 * The items a marquee picks. Drawn downwards it takes what lies wholly inside, drawn upwards
 * everything it touches.
 */
export function itemsInMarquee(items: readonly Item[], start: Point, end: Point): Id[] {
  const frame = boxBetween(start, end)
  if (frame.width === 0 || frame.height === 0) return []
  const isInside = (item: Item) =>
    item.x >= frame.x &&
    item.y >= frame.y &&
    item.x + item.width <= frame.x + frame.width &&
    item.y + item.height <= frame.y + frame.height
  const picks = end.y < start.y ? (item: Item) => overlap(item, frame) : isInside
  return items.filter(picks).map(({ id }) => id)
}

export type Corner = 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'

/** A text box after one of its corners was pulled; the opposite corner stays. */
export function resizeTextBox(box: Box, corner: Corner, shift: Point): Box {
  const fromLeft = corner.endsWith('left')
  const fromTop = corner.startsWith('top')
  const width = clamp(box.width + (fromLeft ? -shift.x : shift.x), 160, CanvasLimits.size)
  const height = clamp(box.height + (fromTop ? -shift.y : shift.y), 210, CanvasLimits.size)
  return {
    x: fromLeft ? box.x + box.width - width : box.x,
    y: fromTop ? box.y + box.height - height : box.y,
    width,
    height,
  }
}

/** The points at which a new stretch of the cut trace is tested against wires. */
export function tracePoints(from: Point, to: Point): Point[] {
  const steps = Math.max(1, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / 1.5))
  return Array.from({ length: steps + 1 }, (_, i) => ({
    x: from.x + ((to.x - from.x) * i) / steps,
    y: from.y + ((to.y - from.y) * i) / steps,
  }))
}

/** The trace points near enough to a wire to be worth the exact test. All in stage pixels. */
export function pointsNearWire(points: readonly Point[], wire: Box, stage: Size): Point[] {
  const left = Math.max(0, wire.x - 3)
  const top = Math.max(0, wire.y - 3)
  const right = Math.min(stage.width, wire.x + wire.width + 3)
  const bottom = Math.min(stage.height, wire.y + wire.height + 3)
  return points.filter(({ x, y }) => x >= left && x <= right && y >= top && y <= bottom)
}
