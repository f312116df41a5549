import type { Size } from '../model/geometry/box'

interface Edges {
  left: number
  top: number
  right: number
  bottom: number
}

export interface Placement {
  left: number
  top: number
  width: number
  maxHeight: number
  above: boolean
}

export interface PlacementOptions {
  /** At least this wide, and at least as wide as the anchor. */
  minWidth: number
  preferAbove?: boolean
  /** Lines up the right edges instead of the left ones. */
  alignEnd?: boolean
  maxHeight?: number
  /** Stands on this side of the anchor instead of above or below it. */
  side?: 'left' | 'right'
}

const gap = 6
/** An anchor that opens to the side stands in an upright bar, with a little of it around. */
const sideGap = 12
const margin = 8

/** Places a list of `content` height beside its anchor so that it stays inside the window. */
export function placeBeside(
  anchor: Edges,
  content: number,
  window: Size,
  options: PlacementOptions,
): Placement {
  const { minWidth, preferAbove = false, alignEnd = false, maxHeight = 290, side } = options
  const width = Math.min(Math.max(anchor.right - anchor.left, minWidth), window.width - 2 * margin)
  if (side) return placeAside(anchor, content, window, width, side)
  const wanted = Math.min(content, maxHeight)
  const roomAbove = anchor.top - gap - margin
  const roomBelow = window.height - anchor.bottom - gap - margin
  const above = roomAbove > roomBelow && (preferAbove || roomBelow < wanted)
  const height = Math.max(0, Math.min(wanted, above ? roomAbove : roomBelow))
  const left = alignEnd ? anchor.right - width : anchor.left
  return {
    left: Math.max(margin, Math.min(left, window.width - margin - width)),
    top: above ? anchor.top - gap - height : anchor.bottom + gap,
    width,
    maxHeight: Math.max(0, Math.min(maxHeight, above ? roomAbove : roomBelow)),
    above,
  }
}

function placeAside(
  anchor: Edges,
  content: number,
  window: Size,
  width: number,
  side: 'left' | 'right',
): Placement {
  const left = side === 'right' ? anchor.right + sideGap : anchor.left - sideGap - width
  const maxHeight = window.height - 2 * margin
  const lowest = window.height - margin - Math.min(content, maxHeight)
  return {
    left: Math.max(margin, Math.min(left, window.width - margin - width)),
    top: Math.max(margin, Math.min(anchor.top, lowest)),
    width,
    maxHeight,
    above: false,
  }
}

/** True when nothing of the anchor is left inside the window. */
export function hasLeft(anchor: Edges, window: Size): boolean {
  return (
    anchor.bottom <= 0 ||
    anchor.right <= 0 ||
    anchor.top >= window.height ||
    anchor.left >= window.width
  )
}
