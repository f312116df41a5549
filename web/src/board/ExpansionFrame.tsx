import { useEffect, useState } from 'react'
import { handleStyle } from '../editors/frame'
import { updateItem } from '../model/board/board'
import { pictureSize } from '../model/board/selection'
import type { BoardItem } from '../model/document/board-schema'
import { closedLayout, type Margins, resizeExpansion } from '../model/edits/expand-layout'
import { cropHandles } from '../model/geometry/crop'
import type { Point } from '../model/types'
import { useAutosave } from '../ui/use-autosave'
import { useBoardEditor } from './board-editor'
import { followPress } from './drag'

const sides = cropHandles.filter(({ x, y }) => x === 0 || y === 0)
const names = ['上', '右', '下', '左']
const keyStep = 32
const restTime = 500

const arrows: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -keyStep, y: 0 },
  ArrowRight: { x: keyStep, y: 0 },
  ArrowUp: { x: 0, y: -keyStep },
  ArrowDown: { x: 0, y: keyStep },
}

/** How far a picture is to be enlarged; its four sides can be pulled. */
export function ExpansionFrame({ item }: { item: BoardItem }) {
  const board = useBoardEditor()
  const stored = item.outpaintOffsets
  const [draft, setDraft] = useState<Margins | null>(null)
  // What a preset has changed holds.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a newer stored frame replaces the draft
  useEffect(() => setDraft(null), [stored])
  useAutosave(
    draft,
    () => {
      if (draft)
        board.edit(now => updateItem(now, item.id, it => ({ ...it, outpaintOffsets: draft })))
    },
    restTime,
  )

  const margins = draft ?? stored ?? closedLayout.margins
  const picture = pictureSize(item)
  const scale = item.width / picture.width
  const resized = (from: Margins, side: number, by: Point) =>
    resizeExpansion({ ...closedLayout, margins: from }, sides[side], by, picture).margins
  const { left, right, top, bottom } = margins
  return (
    <div
      className="board-expansion"
      style={{
        left: -left * scale,
        top: -top * scale,
        width: (left + right) * scale + item.width,
        height: (top + bottom) * scale + item.height,
      }}
    >
      {sides.map((side, i) => (
        <button
          key={names[i]}
          type="button"
          className="frame-handle"
          aria-label={`扩展${names[i]}边`}
          style={handleStyle(side)}
          onPointerDown={event => {
            event.stopPropagation()
            const pixel = board.viewport.shown.scale * scale
            const show = ({ x, y }: Point) =>
              setDraft(resized(margins, i, { x: x / pixel, y: y / pixel }))
            followPress(event, { move: show, end: show, cancel: () => setDraft(null) })
          }}
          onKeyDown={event => {
            const by = arrows[event.key]
            if (!by) return
            event.preventDefault()
            event.stopPropagation()
            setDraft(resized(margins, i, by))
          }}
        />
      ))}
    </div>
  )
}
