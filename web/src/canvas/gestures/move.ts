import { groupsByMember } from '../../model/flow/selection'
import { toGraph } from '../../model/geometry/view'
import { moveItems, shiftWithin } from '../../model/graph/move'
import { findStackTarget, stackImages, stackRefusal } from '../../model/graph/stacks'
import type { Box, Dataflow, Id, Point } from '../../model/types'
import type { Editor } from '../editor'
import { flash } from '../feedback'
import { createDisplaced } from './displaced'
import type { Gesture } from './gesture'

const threshold = 6

/** Whether this card alone is moved, so that it may be dropped on another one. */
function stackable(graph: Dataflow, ids: ReadonlySet<Id>): Id | undefined {
  const [id] = ids
  return ids.size === 1 && !groupsByMember(graph).has(id) ? id : undefined
}

/** Moves nodes and notes; a single image card may end on another one. */
export function moveGesture(
  editor: Editor,
  press: PointerEvent,
  ids: ReadonlySet<Id>,
  onClick?: () => void,
): Gesture {
  const { viewport, scene, measures, state } = editor
  const displaced = createDisplaced(editor)
  const start = toGraph(viewport.pointOf(press), viewport.shown)

  const shiftTo = (at: Point): Point => {
    const now = toGraph(at, viewport.shown)
    const { boxes } = scene.getState()
    const places = [...ids].flatMap(id => boxes.get(id) ?? [])
    return shiftWithin(places, { x: now.x - start.x, y: now.y - start.y })
  }
  const placesAt = (shift: Point): Map<Id, Box> => {
    const { boxes } = scene.getState()
    return new Map(
      [...ids].flatMap(id => {
        const box = boxes.get(id)
        return box ? [[id, { ...box, x: box.x + shift.x, y: box.y + shift.y }]] : []
      }),
    )
  }
  const findTarget = (places: ReadonlyMap<Id, Box>): Id | null => {
    const { graph, boxes } = scene.getState()
    const dragged = stackable(graph, ids)
    return (dragged && findStackTarget(graph, dragged, new Map([...boxes, ...places]))) ?? null
  }
  const finish = () => {
    displaced.restore()
    measures.release()
    state.setState({ stackTarget: null })
  }

  return {
    name: 'move',
    threshold,
    begin: () => measures.hold(),
    draw(at) {
      const places = placesAt(shiftTo(at))
      displaced.draw(places)
      const stackTarget = findTarget(places)
      if (stackTarget !== state.getState().stackTarget) state.setState({ stackTarget })
    },
    end(at) {
      const shift = shiftTo(at)
      const target = findTarget(placesAt(shift))
      finish()
      if (target) stack(editor, [...ids][0], target)
      else editor.edit(graph => moveItems(graph, new Map([...ids].map(id => [id, shift]))))
    },
    cancel: finish,
    click: onClick,
  }
}

function stack(editor: Editor, fromId: Id, ontoId: Id): void {
  const refusal = stackRefusal(editor.scene.getState().graph, fromId, ontoId)
  if (refusal) {
    editor.notify(refusal)
    return
  }
  editor.edit(graph => stackImages(graph, fromId, ontoId))
  editor.select([ontoId])
  flash(editor, ontoId, 'success')
}
