import type { Size } from '../../model/geometry/box'
import type { WheelTurn } from '../../model/geometry/view'
import type { Point } from '../../model/types'

/** Of the copy that stands for a picture where its single pixels don't matter: all of a photo would fill the memory. */
export const copyWidth = 2048

/** What is drawn over a picture, in pixels of the picture; nothing shows outside of it. */
export interface Layer {
  context: CanvasRenderingContext2D
  /** The width of one pixel of the screen. */
  hair: number
}

/** What a press on the picture has begun, until it is released. */
export interface Drawing {
  /** With all places since the last call; a fast hand comes far within one frame. */
  move?(points: readonly Point[], event: PointerEvent): void
  end?(): void
  /** Escape, or the system took the pointer away. What was drawn on the layer goes by itself. */
  cancel?(): void
}

/** What one editor wants of its surface. May change at any time. */
export interface SurfaceTask {
  /** All points are in pixels of a picture of this size; it may be smaller than the one that is shown. */
  picture: Size
  /** Taken by a list on the right, with its margins. */
  listWidth?: number
  /** Begins a drawing. What it draws on the layer stays there until its end. */
  press?(point: Point, event: PointerEvent, layer: Layer): Drawing | undefined
  /** Draws what lies over the picture, at every change of the view and after `redraw`. */
  draw?(layer: Layer): void
  /** How much larger the picture gets by a turn of the wheel. */
  wheelGrowth(turn: WheelTurn, event: WheelEvent): number
  /** The left button moves the picture, too. */
  hand?: boolean
  /** The right button moves the picture, too. */
  rightMoves?: boolean
  /** Width of the brush, whose ring follows the pointer. */
  brush?: number
  /** The brush takes away. */
  subtracts?: boolean
}
