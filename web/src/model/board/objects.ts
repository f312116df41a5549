import type { BoardObject } from '../document/board-schema'
import { alignItems, type Side } from '../geometry/align'
import { boundsOf } from '../geometry/box'
import type { Id, Point } from '../types'
import { type Board, updateObject } from './board'

export type LineStyle = 'solid' | 'dotted' | 'arrow'

export interface Pen {
  style: LineStyle
  width: number
  colour: string
}

/** Of notes, in pixels of the screen at the moment they are written. */
export const noteSizes = [14, 18, 22, 28, 36, 48, 72]
export const lineWidths = [2, 4, 8, 16]
export const inks = ['#1c1a17', '#c03418', '#0b7a9e', '#3e6a43', '#a37500', '#fffdfb']

export const newNote = (id: Id, at: Point, scale: number): BoardObject => ({
  id,
  kind: 'note',
  ...at,
  width: 240 / scale,
  height: 48 / scale,
  visible: true,
  text: '',
  fontSize: Math.min(200, Math.max(8, Math.round(18 / scale))),
  autoSize: true,
})

/** A drawn line in its own frame, whose points are parts of the frame's sides. */
export function newDrawing(id: Id, points: readonly Point[], pen: Pen): BoardObject | undefined {
  const frame = boundsOf(points.map(point => ({ ...point, width: 0, height: 0 })))
  if (!frame || points.length < 2) return undefined
  const { style, width, colour } = pen
  return {
    id,
    kind: 'drawing',
    ...frame,
    visible: true,
    strokes: [
      {
        id,
        color: colour,
        width,
        style,
        points: points.map(({ x, y }) => ({
          x: (x - frame.x) / frame.width,
          y: (y - frame.y) / frame.height,
        })),
      },
    ],
  }
}

/** A frame around several objects, with which they move. */
export function groupObjects(board: Board, id: Id, ids: ReadonlySet<Id>): Board {
  const frame = boundsOf(board.objects.filter(object => ids.has(object.id)))
  if (!frame || ids.size < 2) return board
  const group: BoardObject = { id, kind: 'group', ...frame, visible: true }
  const members = board.objects.map(object =>
    ids.has(object.id) ? { ...object, parentId: id } : object,
  )
  return { ...board, objects: [group, ...members] }
}

/** With all that belongs to them. */
export function withMembers({ objects }: Board, ids: ReadonlySet<Id>): Set<Id> {
  const all = new Set(ids)
  for (const { id, parentId } of objects) if (parentId && all.has(parentId)) all.add(id)
  return all
}

export const moveObjects = (board: Board, ids: ReadonlySet<Id>, by: Point): Board => ({
  ...board,
  objects: board.objects.map(object =>
    ids.has(object.id) && !object.locked
      ? { ...object, x: object.x + by.x, y: object.y + by.y }
      : object,
  ),
})

export function alignObjects(board: Board, ids: ReadonlySet<Id>, side: Side): Board {
  const shifts = alignItems(
    board.objects.filter(({ id }) => ids.has(id)),
    side,
  )
  return [...shifts].reduce(
    (now, [id, { x, y }]) =>
      updateObject(now, id, object => ({ ...object, x: object.x + x, y: object.y + y })),
    board,
  )
}
