import { Trash2 } from 'lucide-react'
import { type CSSProperties, useLayoutEffect, useRef } from 'react'
import { useStore } from 'zustand'
import type { EditAnnotation } from '../../model/edits/selection'
import { IconButton } from '../../ui/Button'
import { isComposing } from '../../ui/keys'
import { TextArea } from '../../ui/TextField'
import type { Surface } from '../surface/surface'

interface Props {
  mark: EditAnnotation
  surface: Surface
  /** Where the mark stands. */
  style: CSSProperties
  onChange: (note: string) => void
  onRemove: () => void
  onClose: () => void
}

const margin = 12
/** As in the style sheet. */
const fromMark = 20
/** With the request above it. */
const orderHeight = 140

/** What is wished for at a mark, written beside it. */
export function MarkNote({ mark, surface, style, onChange, onRemove, onClose }: Props) {
  const panel = useRef<HTMLDivElement>(null)
  const view = useStore(surface.state, state => state.view)

  // The surface moves the picture a frame after its view has changed.
  // biome-ignore lint/correctness/useExhaustiveDependencies: for every view
  useLayoutEffect(() => {
    const frame = requestAnimationFrame(() => panel.current && keepInside(panel.current))
    return () => cancelAnimationFrame(frame)
  }, [view])
  return (
    <div
      ref={panel}
      className="bar mark-note"
      role="group"
      aria-label={`标记 ${mark.index}`}
      style={style}
      onKeyDown={event => {
        const isEnd = event.key === 'Escape' || (event.key === 'Enter' && !event.shiftKey)
        if (!isEnd || isComposing(event) || event.ctrlKey || event.metaKey) return
        if (event.key === 'Enter' && !(event.target instanceof HTMLTextAreaElement)) return
        event.preventDefault()
        event.stopPropagation()
        onClose()
      }}
    >
      <header>
        标记 {mark.index}
        <IconButton icon={Trash2} label={`删除标记 ${mark.index}`} onClick={onRemove} />
      </header>
      <TextArea
        autoFocus
        aria-label={`标记 ${mark.index} 的描述`}
        placeholder="想怎么改？"
        maxLength={1000}
        value={mark.note}
        onChange={event => onChange(event.target.value)}
      />
    </div>
  )
}

/** Turns the note to the other side of its mark where the order would cover it, and keeps it in the window. */
function keepInside(panel: HTMLElement): void {
  panel.style.translate = ''
  const { left, top, right, bottom, height } = panel.getBoundingClientRect()
  const { innerWidth, innerHeight } = window
  const shift = (start: number, end: number, room: number) =>
    Math.max(margin - start, 0) + Math.min(room - margin - end, 0)
  const isCovered = bottom > innerHeight - orderHeight
  const up = isCovered ? -height - 2 * fromMark : 0
  const down = shift(top + up, bottom + up, innerHeight)
  panel.style.translate = `${shift(left, right, innerWidth)}px ${up + down}px`
}
