import { clamp } from '../limits'
import type { Box, Point, View } from '../types'
import type { Size } from './box'
import { scaleAround, type WheelTurn } from './view'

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

/** How much larger a picture gets by a turn of the wheel. */
export function wheelGrowth({ deltaY, deltaMode }: WheelTurn): number {
  return Math.exp(-deltaY * [0.0015, 0.025, 0.18][deltaMode])
}

/** The same in steps of one size. The many small turns that a touchpad tells are parts of a step. */
export const growBy =
  (step: number) =>
  ({ deltaY, deltaMode }: WheelTurn): number =>
    step ** clamp(deltaMode === 0 ? -deltaY / 100 : -deltaY, -1, 1)

/** Turns the wheel above `point`, which is measured from the middle of the frame; what is there stays there. */
export function magnify(
  view: View,
  point: Point,
  turn: WheelTurn,
  picture: Size,
  frame: Size,
): View {
  const scale = clamp(view.scale * wheelGrowth(turn), 1, maxScale)
  return scale === 1 ? fitted : shiftInside(scaleAround(view, point, scale), picture, frame)
}

/** What an editor that fills the window keeps free around a picture for its bars. */
const margins = { side: 96, top: 60, bottom: 96 }
/** Below the order and above it. */
const besideOrder = 24

/** What takes more of such a room. */
export interface RoomBars {
  /** Of a list on the right, with its margins. */
  listWidth?: number
  /** Of the order below the picture. */
  orderHeight?: number
}

/**
 * Where a picture lies in such a room. At a scale of 1 it is as large as fits beside the bars and stands in the middle,
 * unless a list moves it to the left.
 */
export function placeInRoom(
  picture: Size,
  room: Size,
  view: View,
  { listWidth = 0, orderHeight = 0 }: RoomBars = {},
): Box {
  const right = Math.max(margins.side, listWidth)
  const bottom = Math.max(margins.bottom, orderHeight + besideOrder)
  const free = {
    width: Math.max(1, room.width - margins.side - right),
    height: Math.max(1, room.height - margins.top - bottom),
  }
  const fit = Math.min(free.width / picture.width, free.height / picture.height)
  const middle = {
    x: Math.min(room.width / 2, room.width - right - (picture.width * fit) / 2),
    y: margins.top + free.height / 2,
  }
  const [width, height] = [picture.width, picture.height].map(side => side * fit * view.scale)
  return {
    x: middle.x + view.x - width / 2,
    y: middle.y + view.y - height / 2,
    width,
    height,
  }
}
