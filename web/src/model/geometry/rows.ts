import type { Point } from '../types'
import { boundsOf, type Size } from './box'

/**
 * Lays boxes in rows, about as many below each other as side by side, from the upper left corner at zero. `count` tells of
 * more that are to follow: they change nothing about those that lie there.
 */
export function layInRows(
  sizes: readonly Size[],
  gap: Size,
  count = sizes.length,
): { places: Point[]; whole: Size } {
  const columns = Math.ceil(Math.sqrt(count))
  const places: Point[] = []
  let y = 0
  for (let first = 0; first < sizes.length; first += columns) {
    const row = sizes.slice(first, first + columns)
    let x = 0
    for (const { width } of row) {
      places.push({ x, y })
      x += width + gap.width
    }
    y += Math.max(...row.map(({ height }) => height)) + gap.height
  }
  const { width, height } = boundsOf(places.map((place, i) => ({ ...place, ...sizes[i] }))) ?? {
    width: 0,
    height: 0,
  }
  return { places, whole: { width, height } }
}
