import { holds } from '../../model/geometry/box'
import { toGraph } from '../../model/geometry/view'
import type { Id, Point } from '../../model/types'
import { takeOffStack } from '../commands/cards'
import type { Editor } from '../editor'
import type { Gesture } from './gesture'

/** Drags one picture off an open stack; let go outside the stack's own place, it gets a card there. */
export function liftGesture(
  editor: Editor,
  press: PointerEvent,
  nodeId: Id,
  picture: HTMLElement,
): Gesture {
  const { viewport, scene } = editor
  const start = toGraph(viewport.pointOf(press), viewport.shown)
  const shiftTo = (at: Point): Point => {
    const now = toGraph(at, viewport.shown)
    return { x: now.x - start.x, y: now.y - start.y }
  }
  const finish = () => {
    picture.style.translate = ''
  }
  return {
    name: 'lift',
    threshold: 6,
    draw(at) {
      const { x, y } = shiftTo(at)
      picture.style.translate = `${x}px ${y}px`
    },
    end(at) {
      const { left, top, width, height } = picture.getBoundingClientRect()
      const middle = { clientX: left + width / 2, clientY: top + height / 2 }
      const centre = toGraph(viewport.pointOf(middle), viewport.shown)
      finish()
      const home = scene.getState().boxes.get(nodeId)
      if (!home || holds(home, toGraph(at, viewport.shown))) return
      takeOffStack(editor, nodeId, picture.dataset.lift ?? '', {
        x: centre.x - picture.offsetWidth / 2,
        y: centre.y - picture.offsetHeight / 2,
      })
    },
    cancel: finish,
  }
}
