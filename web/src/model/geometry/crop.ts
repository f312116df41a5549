import { clamp } from '../limits'
import type { Box, Point } from '../types'
import type { Size } from './box'

/** The side or corner of a frame that is moved: -1 for left or top, 1 for right or bottom, 0 for neither. */
export interface CropHandle {
  x: -1 | 0 | 1
  y: -1 | 0 | 1
}

/** Clockwise from the upper left corner. */
export const cropHandles: readonly CropHandle[] = [
  { x: -1, y: -1 },
  { x: 0, y: -1 },
  { x: 1, y: -1 },
  { x: 1, y: 0 },
  { x: 1, y: 1 },
  { x: 0, y: 1 },
  { x: -1, y: 1 },
  { x: -1, y: 0 },
]

const smallest = 16

/** The largest frame of a ratio (width by height) in the middle of a picture; all of it without one. */
export function centredFrame(picture: Size, ratio?: number): Box {
  const { width, height } = picture
  if (!ratio) return { x: 0, y: 0, width, height }
  const frame = {
    width: clamp(Math.round(height * ratio), 1, width),
    height: clamp(Math.round(width / ratio), 1, height),
  }
  return {
    x: Math.floor((width - frame.width) / 2),
    y: Math.floor((height - frame.height) / 2),
    ...frame,
  }
}

/** Moves a frame as far as the picture reaches. */
export function moveFrame(frame: Box, by: Point, picture: Size): Box {
  return {
    ...frame,
    x: Math.round(clamp(frame.x + by.x, 0, picture.width - frame.width)),
    y: Math.round(clamp(frame.y + by.y, 0, picture.height - frame.height)),
  }
}

/** One dimension of a frame: `side` is the end that moves. */
interface Span {
  start: number
  length: number
  side: -1 | 0 | 1
  /** Of the picture. */
  whole: number
}

/** How far a span could reach when what does not move stays. */
function roomOf({ start, length, side, whole }: Span): number {
  if (side === 0) return 2 * Math.min(start + length / 2, whole - start - length / 2)
  return side < 0 ? start + length : whole - start
}

function resized({ start, length, side, whole }: Span, wanted: number): [number, number] {
  const size = Math.max(1, Math.round(wanted))
  const from = side === 0 ? start + (length - size) / 2 : side < 0 ? start + length - size : start
  return [clamp(Math.round(from), 0, whole - size), size]
}

/**
 * Moves a side or corner of a frame, in pixels of the picture. With a ratio the other dimension follows, and what
 * lies opposite stays: the other corner, or the middle for a side.
 */
export function resizeFrame(
  frame: Box,
  handle: CropHandle,
  by: Point,
  picture: Size,
  ratio?: number,
): Box {
  const across: Span = {
    start: frame.x,
    length: frame.width,
    side: handle.x,
    whole: picture.width,
  }
  const down: Span = { start: frame.y, length: frame.height, side: handle.y, whole: picture.height }
  let width = frame.width + handle.x * by.x
  let height = frame.height + handle.y * by.y
  if (ratio) {
    const least = Math.max(smallest, smallest * ratio)
    const most = Math.min(roomOf(across), roomOf(down) * ratio)
    const wanted = Math.max(handle.x ? width : 0, handle.y ? height * ratio : 0)
    width = clamp(wanted, Math.min(least, most), most)
    height = width / ratio
  } else {
    width = clamp(width, Math.min(smallest, picture.width), handle.x ? roomOf(across) : frame.width)
    height = clamp(
      height,
      Math.min(smallest, picture.height),
      handle.y ? roomOf(down) : frame.height,
    )
  }
  const [x, w] = resized(across, width)
  const [y, h] = resized(down, height)
  return { x, y, width: w, height: h }
}
