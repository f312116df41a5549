import type { Point } from '../../model/types'
import type { Editor } from '../editor'
import type { Gesture } from './gesture'

/** On Linux the release of the middle button pastes what was marked last into the field where it was pressed. */
function keepFromPasting(): void {
  const keep = (event: MouseEvent) => {
    if (event.button === 1) event.preventDefault()
  }
  window.addEventListener('mouseup', keep, { capture: true, once: true })
}

export function panGesture({ viewport }: Editor, press: PointerEvent): Gesture {
  let last = viewport.pointOf(press)
  let hasMoved = false
  const draw = (at: Point) => {
    const { x, y, scale } = viewport.shown
    if (at.x === last.x && at.y === last.y) return
    if (!hasMoved && press.button === 1) keepFromPasting()
    hasMoved = true
    viewport.change({ x: x + at.x - last.x, y: y + at.y - last.y, scale })
    last = at
  }
  return { name: 'pan', draw, end: draw, cancel() {} }
}
