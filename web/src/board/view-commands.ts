import { boundsOf, type Size } from '../model/geometry/box'
import { scaleAround } from '../model/geometry/view'
import { clamp } from '../model/limits'
import type { Box, Point, View } from '../model/types'
import type { BoardEditor } from './board-editor'

const scales = { min: 0.00001, max: 8 }

export function zoomBoard({ viewport }: BoardEditor, factor: number, at?: Point): void {
  const { size, target } = viewport
  const scale = clamp(target.scale * factor, scales.min, scales.max)
  viewport.change(scaleAround(target, at ?? { x: size.width / 2, y: size.height / 2 }, scale))
}

const margins = { across: 160, top: 60, bottom: 120 }

/** The view that shows a box with room for the bars around it. */
function viewOf(box: Box, stage: Size): View {
  const width = stage.width - margins.across
  const height = stage.height - margins.top - margins.bottom
  const fit = Math.min(2, width / box.width, height / box.height)
  const scale = clamp(fit, scales.min, scales.max)
  return {
    x: stage.width / 2 - (box.x + box.width / 2) * scale,
    y: margins.top + height / 2 - (box.y + box.height / 2) * scale,
    scale,
  }
}

/** Shows these boxes; without any, everything that is visible. */
export function showBoard({ session, viewport }: BoardEditor, boxes?: Box[]): void {
  const { items, objects } = session.state.getState().board
  const bounds = boundsOf(boxes ?? [...items, ...objects].filter(({ visible }) => visible))
  if (bounds && viewport.size.width > 0) viewport.change(viewOf(bounds, viewport.size))
}
