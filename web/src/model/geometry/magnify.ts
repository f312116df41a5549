import { clamp } from '../limits'
import type { Point, View } from '../types'
import type { Size } from './box'

/** How a picture in the middle of a frame is magnified; x and y shift it on the screen. */
export const fitted: View = { x: 0, y: 0, scale: 1 }

const maxScale = 8

/** Keeps a magnified picture from leaving the frame. */
export function shiftInside(view: View, picture: Size, frame: Size): View {
  const within = (shift: number, side: 'width' | 'height') => {
    const reach = Math.max(0, (picture[side] * view.scale - frame[side]) / 2)
    return clamp(shift, -reach, reach)
  }
  return { ...view, x: within(view.x, 'width'), y: within(view.y, 'height') }
}

/** Turns the wheel above `point`, which is measured from the middle of the frame; what is there stays there. */
export function magnify(
  view: View,
  point: Point,
  { deltaY, deltaMode }: { deltaY: number; deltaMode: number },
  picture: Size,
  frame: Size,
): View {
  const rate = [0.0015, 0.025, 0.18][deltaMode]
  const scale = clamp(view.scale * Math.exp(-deltaY * rate), 1, maxScale)
  if (scale === 1) return fitted
  const part = scale / view.scale
  const shifted = {
    x: point.x - (point.x - view.x) * part,
    y: point.y - (point.y - view.y) * part,
    scale,
  }
  return shiftInside(shifted, picture, frame)
}
