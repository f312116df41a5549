import type { Size } from '../../model/geometry/box'
import { clamp } from '../../model/limits'
import type { Box, Point } from '../../model/types'

const gap = 12
const bottomGap = 14

const touches = (bar: Box, other: Box) =>
  bar.x < other.x + other.width + gap &&
  other.x < bar.x + bar.width + gap &&
  bar.y < other.y + other.height + gap &&
  other.y < bar.y + bar.height + gap

/**
 * Where the tools of a selection stand: below it while there is room, else at the lower edge of the stage, above the
 * bars that are there. All boxes in stage pixels.
 */
export function placeBelow(selection: Box, bar: Size, stage: Size, bars: readonly Box[]): Point {
  const half = bar.width / 2
  const centre = clamp(selection.x + selection.width / 2, half + gap, stage.width - half - gap)
  const below = { ...bar, x: centre - half, y: selection.y + selection.height + gap }
  const isOnScreen =
    selection.x < stage.width &&
    selection.y < stage.height &&
    selection.x + selection.width > 0 &&
    selection.y + selection.height > 0
  const fits = below.y + bar.height <= stage.height - bottomGap
  if (isOnScreen && fits && !bars.some(other => touches(below, other)))
    return { x: below.x, y: below.y }

  const resting = {
    ...bar,
    x: (stage.width - bar.width) / 2,
    y: stage.height - bar.height - bottomGap,
  }
  const inTheWay = bars.filter(other => touches(resting, other))
  return { x: resting.x, y: Math.min(resting.y, ...inTheWay.map(({ y }) => y - gap - bar.height)) }
}
