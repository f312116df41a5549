interface Size {
  width: number
  height: number
}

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
}

const gap = 6
const margin = 8

/** Places a list of `content` height beside its anchor so that it stays inside the window. */
export function placeBeside(
  anchor: Edges,
  content: number,
  window: Size,
  { minWidth, preferAbove = false, alignEnd = false, maxHeight = 290 }: PlacementOptions,
): Placement {
  const width = Math.min(Math.max(anchor.right - anchor.left, minWidth), window.width - 2 * margin)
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

/** True when nothing of the anchor is left inside the window. */
export function hasLeft(anchor: Edges, window: Size): boolean {
  return (
    anchor.bottom <= 0 ||
    anchor.right <= 0 ||
    anchor.top >= window.height ||
    anchor.left >= window.width
  )
}
