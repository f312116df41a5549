import { updateObject } from '../model/board/board'
import { moveObjects, withMembers } from '../model/board/objects'
import type { BoardObject } from '../model/document/board-schema'
import type { Point } from '../model/types'
import { classes } from '../ui/classes'
import { useDraft } from '../ui/use-draft'
import { useBoard, useBoardEditor, useBoardState } from './board-editor'
import { followPress } from './drag'

/** Notes, drawings and groups. */
export function Objects() {
  const objects = useBoard(board => board.objects)
  const chosen = useBoardState(state => state.objectIds)
  return objects.map(
    object =>
      object.visible && (
        <FreeObject key={object.id} object={object} isSelected={chosen.has(object.id)} />
      ),
  )
}

function FreeObject({ object, isSelected }: { object: BoardObject; isSelected: boolean }) {
  const board = useBoardEditor()
  const { id, kind, x, y, width, height, background, color, fontSize } = object

  const press = (event: React.PointerEvent<HTMLElement>) => {
    const { tool, objectIds } = board.state.getState()
    if (event.button !== 0 || tool !== 'move') return
    event.stopPropagation()
    if (event.shiftKey) {
      const others = [...objectIds].filter(other => other !== id)
      return board.selectObjects(isSelected ? others : [...others, id])
    }
    if (!isSelected) board.selectObjects([id])
    if (object.locked || (isSelected && event.target instanceof HTMLTextAreaElement)) return
    const { scale } = board.viewport.shown
    const { board: now } = board.session.state.getState()
    const moved = withMembers(now, isSelected ? objectIds : new Set([id]))
    const { style } = event.currentTarget
    followPress(event, {
      move(by) {
        style.translate = `${by.x / scale}px ${by.y / scale}px`
      },
      end(by: Point) {
        style.translate = ''
        if (by.x === 0 && by.y === 0) return
        const way = { x: by.x / scale, y: by.y / scale }
        board.edit(current => moveObjects(current, moved, way))
      },
      cancel() {
        style.translate = ''
      },
    })
  }

  return (
    <div
      className={classes('board-object', `is-${kind}`, isSelected && 'is-selected')}
      style={{ left: x, top: y, width, height, background, color, fontSize }}
      onPointerDown={press}
    >
      {kind === 'drawing' && <Drawing object={object} />}
      {kind === 'note' && <NoteText object={object} isWritten={isSelected && !object.locked} />}
      {kind === 'ai-text' && <p>{object.text || object.messages?.at(-1)?.content}</p>}
    </div>
  )
}

function NoteText({ object, isWritten }: { object: BoardObject; isWritten: boolean }) {
  const board = useBoardEditor()
  const { id, text = '', autoSize } = object
  const draft = useDraft(text, typed =>
    board.edit(now => updateObject(now, id, note => ({ ...note, text: typed }))),
  )
  if (!isWritten) return <p>{text || '…'}</p>
  return (
    <textarea
      aria-label="文字笔记"
      maxLength={20_000}
      value={draft.text}
      onChange={event => draft.setText(event.target.value)}
      onBlur={event => {
        const { scrollHeight } = event.target
        draft.leave()
        if (!autoSize || scrollHeight <= object.height) return
        board.session.editBoard(now =>
          updateObject(now, id, note => ({ ...note, height: scrollHeight })),
        )
      }}
    />
  )
}

function Drawing({ object: { width, height, strokes = [] } }: { object: BoardObject }) {
  return (
    <svg viewBox={`0 0 ${width} ${height}`} aria-hidden="true">
      {strokes.map(({ id, color, width: weight, style, arrow, points }) => {
        const placed = points.map(({ x, y }) => ({ x: x * width, y: y * height }))
        return (
          <g key={id} stroke={color} strokeWidth={weight}>
            <polyline
              points={placed.map(({ x, y }) => `${x},${y}`).join(' ')}
              strokeDasharray={style === 'dotted' ? `0 ${weight * 2}` : undefined}
            />
            {(style === 'arrow' || arrow) && <path d={arrowHead(placed, weight)} />}
          </g>
        )
      })}
    </svg>
  )
}

/** Two short lines back from the end, in the direction in which it is reached. */
function arrowHead(points: readonly Point[], weight: number): string {
  const end = points[points.length - 1]
  const from =
    points.findLast(({ x, y }) => Math.hypot(end.x - x, end.y - y) > weight * 3) ?? points[0]
  const angle = Math.atan2(end.y - from.y, end.x - from.x)
  const wing = (turn: number) => {
    const length = weight * 4
    return `${end.x - length * Math.cos(angle + turn)} ${end.y - length * Math.sin(angle + turn)}`
  }
  return `M${wing(0.5)}L${end.x} ${end.y}L${wing(-0.5)}`
}
