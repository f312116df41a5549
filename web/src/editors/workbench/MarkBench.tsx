import { useRef, useState } from 'react'
import { useStore } from 'zustand'
import { useEditor } from '../../canvas/editor'
import type { EditAnnotation } from '../../model/edits/selection'
import { clamp } from '../../model/limits'
import { newId } from '../../model/new-id'
import type { Point } from '../../model/types'
import { createSurface } from '../surface/surface'
import type { SurfaceTask } from '../surface/task'
import { type BenchProps, wheelGrowth } from './bench'
import { LocalBench } from './LocalBench'
import { MarkList } from './MarkList'
import { MarkNote } from './MarkNote'
import { useEditDraft } from './use-edit-draft'
import { usePreview } from './use-preview'
import '../../ui/points.css'

const maxMarks = 40
/** Of the list with its margins. */
const listWidth = 232
/** A press that moves less is a click. */
const dragStart = 3

const numbered = (marks: readonly EditAnnotation[]) =>
  marks.map((mark, i) => ({ ...mark, index: i + 1 }))

/** Sets numbered marks on a picture, each with a wish of its own. */
export function MarkBench(props: BenchProps) {
  const { node, assetId, picture } = props
  const { assetUrl } = useEditor()
  const [surface] = useState(createSurface)
  const [dragged, setDragged] = useState<{ id: string; at: Point }>()
  const isDrawing = useStore(surface.state, state => state.isDrawing)
  const isHeld = isDrawing || dragged !== undefined
  const drafting = useEditDraft(node, 'annotate', assetId, picture, isHeld)
  const preview = usePreview(node, assetId)
  const [openId, open] = useState<string>()
  const [error, setError] = useState('')
  const press = useRef<{ id: string; x: number; y: number } | null>(null)
  const { annotations: marks } = drafting.draft
  const current = marks.find(({ id }) => id === openId)

  const pixel = ({ x, y }: Point): Point => ({
    x: clamp(Math.round(x), 0, picture.width - 1),
    y: clamp(Math.round(y), 0, picture.height - 1),
  })
  const add = (at: Point) => {
    if (marks.length >= maxMarks) return setError(`最多可添加 ${maxMarks} 个标记`)
    const mark = { id: newId(), index: marks.length + 1, ...pixel(at), note: '' }
    drafting.change({ annotations: [...marks, mark] })
    open(mark.id)
  }
  const remove = (id: string) => {
    setError('')
    drafting.change({ annotations: numbered(marks.filter(mark => mark.id !== id)) })
  }
  const task: SurfaceTask = {
    picture,
    listWidth: marks.length > 0 ? listWidth : undefined,
    rightMoves: true,
    wheelGrowth,
    press(point) {
      if (preview.isShown) return undefined
      // The first click beside an open note only closes it.
      return { end: () => (current ? open(undefined) : add(point)) }
    },
  }

  const drag = (event: React.PointerEvent) => {
    const held = press.current
    if (!held) return
    const way = Math.hypot(event.clientX - held.x, event.clientY - held.y)
    if (dragged || way > dragStart) setDragged({ id: held.id, at: pixel(surface.pointOf(event)) })
  }
  const release = (isKept: boolean) => {
    press.current = null
    setDragged(undefined)
    if (!dragged || !isKept) return
    drafting.change({
      annotations: marks.map(mark => (mark.id === dragged.id ? { ...mark, ...dragged.at } : mark)),
    })
  }
  const share = (mark: EditAnnotation) => {
    const { x, y } = dragged?.id === mark.id ? dragged.at : mark
    return { left: `${(x / picture.width) * 100}%`, top: `${(y / picture.height) * 100}%` }
  }
  const overPicture = !preview.isShown && (
    <div className="picture-points bench-marks">
      {marks.map(mark => (
        <button
          key={mark.id}
          type="button"
          className={mark.id === openId ? 'num is-current' : 'num'}
          style={share(mark)}
          aria-label={`编辑标记 ${mark.index}`}
          onPointerDown={event => {
            if (event.button !== 0) return
            event.currentTarget.setPointerCapture(event.pointerId)
            press.current = { id: mark.id, x: event.clientX, y: event.clientY }
          }}
          onPointerMove={drag}
          onPointerUp={() => release(true)}
          onPointerCancel={() => release(false)}
          onClick={() => {
            if (!dragged) open(mark.id === openId ? undefined : mark.id)
          }}
          onKeyDown={event => {
            if (event.key !== 'Delete') return
            event.preventDefault()
            remove(mark.id)
          }}
        >
          {mark.index}
        </button>
      ))}
      {current && !dragged && (
        <MarkNote
          key={current.id}
          mark={current}
          surface={surface}
          style={share(current)}
          onChange={note =>
            drafting.amend({
              annotations: marks.map(mark => (mark === current ? { ...mark, note } : mark)),
            })
          }
          onRemove={() => remove(current.id)}
          onClose={() => open(undefined)}
        />
      )}
    </div>
  )
  return (
    <LocalBench
      {...props}
      mode="annotate"
      surface={surface}
      task={task}
      drafting={drafting}
      preview={preview}
      isReady={marks.length > 0}
      onClear={() => drafting.change({ annotations: [] })}
      error={error}
      overPicture={overPicture}
    >
      {marks.length > 0 && (
        <MarkList
          marks={marks}
          picture={picture}
          url={assetUrl(assetId, { width: 1024 })}
          current={openId}
          onPick={mark => {
            open(mark.id)
            surface.reveal(mark)
          }}
        />
      )}
    </LocalBench>
  )
}
