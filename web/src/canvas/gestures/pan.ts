import type { Point } from '../../model/types'
import type { Editor } from '../editor'
import type { Gesture } from './gesture'

export function panGesture({ viewport }: Editor, press: PointerEvent): Gesture {
  let last = viewport.pointOf(press)
  const draw = (at: Point) => {
    const { x, y, scale } = viewport.shown
    viewport.change({ x: x + at.x - last.x, y: y + at.y - last.y, scale })
    last = at
  }
  return { name: 'pan', draw, end: draw, cancel() {} }
}
