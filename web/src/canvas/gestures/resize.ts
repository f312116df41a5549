import { type Corner, resizeTextBox } from '../../model/geometry/gestures'
import { toGraph } from '../../model/geometry/view'
import { updateNode } from '../../model/graph/edit'
import { clampPlace } from '../../model/limits'
import type { Box, Id, Point } from '../../model/types'
import type { Editor } from '../editor'
import { createDisplaced } from './displaced'
import type { Gesture } from './gesture'

/** Pulls one corner of a text card; the opposite one stays. */
export function resizeGesture(
  editor: Editor,
  press: PointerEvent,
  nodeId: Id,
  corner: Corner,
): Gesture | undefined {
  const { viewport, scene, measures } = editor
  const card = viewport.layer?.querySelector<HTMLElement>(`[data-id="${nodeId}"]`)
  const before = scene.getState().boxes.get(nodeId)
  if (!card || !before) return undefined
  const displaced = createDisplaced(editor)
  const start = toGraph(viewport.pointOf(press), viewport.shown)

  const boxAt = (at: Point): Box => {
    const now = toGraph(at, viewport.shown)
    return resizeTextBox(before, corner, { x: now.x - start.x, y: now.y - start.y })
  }
  const drawSize = ({ width, height }: Box) => {
    card.style.width = `${width}px`
    card.style.height = `${height}px`
  }
  const finish = () => {
    drawSize(before)
    displaced.restore()
    measures.release()
  }
  return {
    name: 'resize',
    begin: () => measures.hold(nodeId),
    draw(at) {
      const box = boxAt(at)
      drawSize(box)
      displaced.draw(new Map([[nodeId, box]]))
    },
    end(at) {
      const box = boxAt(at)
      finish()
      editor.edit(graph =>
        updateNode(graph, nodeId, node => ({ ...node, ...box, ...clampPlace(box) })),
      )
    },
    cancel: finish,
  }
}
