import { type HTMLAttributes, useRef } from 'react'
import { edgeByKey, moveEdge, type Range, type RangeEdge } from '../model/media/clip-range'

interface Options {
  range: Range
  duration: number
  /** The least that stays between both ends. */
  shortest: number
  labels: Record<RangeEdge, string>
  timeText: (seconds: number) => string
  /** What a press beside both handles moves; without it such a press means something else. */
  edgeNear?: (time: number) => RangeEdge
  onMove: (range: Range, edge: RangeEdge) => void
  /** Once at the end of a move. */
  onMoved?: (range: Range) => void
}

/**
 * Two handles that mark a range on a track, moved by pointer and keys. Spread `track` onto the positioned element
 * whose width is the whole duration, and `handle(edge)` onto a button inside it.
 */
export function useRange(options: Options) {
  const { range, duration, shortest, labels, timeText, edgeNear, onMove, onMoved } = options
  const dragged = useRef<{ edge: RangeEdge; range: Range } | null>(null)

  const timeAt = ({ currentTarget, clientX }: React.PointerEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect()
    return ((clientX - left) / width) * duration
  }
  const move = (edge: RangeEdge, to: number) => {
    const moved = moveEdge(range, edge, to, duration, shortest)
    onMove(moved, edge)
    return moved
  }
  const end = () => {
    if (dragged.current) onMoved?.(dragged.current.range)
    dragged.current = null
  }

  const track: HTMLAttributes<HTMLElement> = {
    onPointerDown(event) {
      const handle = (event.target as Element).closest<HTMLElement>('[data-edge]')
      const edge = (handle?.dataset.edge as RangeEdge | undefined) ?? edgeNear?.(timeAt(event))
      if (!edge || event.button !== 0) return
      event.currentTarget.setPointerCapture(event.pointerId)
      dragged.current = { edge, range: handle ? range : move(edge, timeAt(event)) }
    },
    onPointerMove(event) {
      if (dragged.current) dragged.current.range = move(dragged.current.edge, timeAt(event))
    },
    onPointerUp: end,
    onPointerCancel: end,
  }

  const handle = (edge: RangeEdge) => ({
    type: 'button' as const,
    role: 'slider',
    className: `range-handle is-${edge}`,
    'data-edge': edge,
    'aria-label': labels[edge],
    'aria-valuetext': timeText(range[edge]),
    'aria-valuemin': 0,
    'aria-valuemax': duration,
    'aria-valuenow': range[edge],
    style: { left: `${(range[edge] / duration) * 100}%` },
    onKeyDown(event: React.KeyboardEvent) {
      const to = edgeByKey(event, range[edge], duration)
      if (to === undefined) return
      event.preventDefault()
      const moved = move(edge, to)
      onMoved?.(moved)
    },
  })
  return { track, handle }
}
