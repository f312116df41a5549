import type { Id, Point } from '../types'
import { boundsOf, type Item } from './box'

export type Side = 'left' | 'right' | 'top' | 'bottom'
export type Axis = 'x' | 'y'

/** Shifts by item id; items that stay are left out. */
export type Shifts = Map<Id, Point>

const sizeAlong = (item: Item, axis: Axis) => (axis === 'x' ? item.width : item.height)

function add(shifts: Shifts, item: Item, axis: Axis, shift: number) {
  if (shift !== 0) shifts.set(item.id, { x: 0, y: 0, [axis]: shift })
}

/** Moves items towards one side until they meet its line or an item that came before them. */
export function alignItems(items: readonly Item[], side: Side): Shifts {
  const shifts: Shifts = new Map()
  const bounds = boundsOf(items)
  if (!bounds) return shifts
  const axis: Axis = side === 'left' || side === 'right' ? 'x' : 'y'
  const other: Axis = axis === 'x' ? 'y' : 'x'
  // Seen from the target line, both directions are the same: places grow away from it.
  const forwards = side === 'left' || side === 'top'
  const near = (item: Item) => (forwards ? item[axis] : -(item[axis] + sizeAlong(item, axis)))
  const line = Math.min(...items.map(near))

  const placed: { item: Item; end: number }[] = []
  for (const item of items.toSorted((a, b) => near(a) - near(b))) {
    const inTheWay = placed.filter(
      ({ item: before }) =>
        before[other] < item[other] + sizeAlong(item, other) &&
        item[other] < before[other] + sizeAlong(before, other),
    )
    const wanted = Math.max(line, ...inTheWay.map(({ end }) => end))
    const place = Math.min(wanted, near(item))
    placed.push({ item, end: place + sizeAlong(item, axis) })
    add(shifts, item, axis, forwards ? place - near(item) : near(item) - place)
  }
  return shifts
}

/** Spaces items evenly between the first and the last, which stay. */
export function distributeItems(items: readonly Item[], axis: Axis): Shifts {
  const shifts: Shifts = new Map()
  if (items.length < 3) return shifts
  const ordered = items.toSorted(
    (a, b) => a[axis] - b[axis] || sizeAlong(a, axis) - sizeAlong(b, axis),
  )
  const sizes = ordered.slice(0, -1).map(item => sizeAlong(item, axis))
  const span = ordered[ordered.length - 1][axis] - ordered[0][axis]
  const gap = (span - sizes.reduce((sum, size) => sum + size, 0)) / sizes.length
  const overlaps = sizes.some(size => size + gap <= 0)

  let place = ordered[0][axis]
  ordered.slice(1, -1).forEach((item, i) => {
    place += overlaps ? span / sizes.length : sizes[i] + gap
    add(shifts, item, axis, place - item[axis])
  })
  return shifts
}
