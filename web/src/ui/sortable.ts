import { useEffect, useRef } from 'react'
import { moveByKey } from './keys'
import { motion, motionAllowed } from './motion'
import './sortable.css'

interface Options {
  /** The rows in their present order. */
  ids: string[]
  /** Takes the place of the row `targetId`. Show the new order at once: the rows stand there already. */
  onMove: (id: string, targetId: string) => void
  disabled?: boolean
  axis?: 'x' | 'y'
}

interface Row {
  id: string
  element: HTMLElement
  /** Along the axis, as measured when the drag began. */
  start: number
  end: number
  style: string
}

interface Drag {
  rows: Row[]
  from: number
  to: number
  pointer: { from: number; now: number }
  scrolled: number
  moved: boolean
  frame: number
}

const nearEdge = 36

/**
 * Lets the user put rows into another order by dragging, or with the arrow keys on a row's handle. Give each
 * row `row(id)` and its handle `handle(id)`.
 */
export function useSortable({ ids, onMove, disabled = false, axis = 'y' }: Options) {
  const elements = useRef(new Map<string, HTMLElement>())
  const drag = useRef<Drag | null>(null)
  const finish = useRef<(() => void) | null>(null)
  const report = useRef(onMove)
  report.current = onMove

  /** Ends the drag; the rows go to their new places, or back. */
  const release = (keep: boolean) => {
    const { current } = drag
    if (!current) return
    // The pointer may have moved since the last frame.
    if (keep) moveRows(current)
    drag.current = null
    cancelAnimationFrame(current.frame)
    const { rows, from } = current
    const to = keep && current.moved ? current.to : from
    const animated = isAnimated()
    for (const { element } of rows) {
      element.dataset.sortableState = 'settling'
      element.style.transition = animated ? settling : 'none'
    }
    rows[from].element.style.transform = translate(axis, offsetOfDragged(rows, from, to))
    displace(rows, from, to, axis)

    const end = () => {
      window.clearTimeout(timer)
      finish.current = null
      for (const { element, style } of rows) {
        element.style.cssText = style
        element.dataset.sortableState = 'idle'
      }
      if (to !== from) report.current(rows[from].id, rows[to].id)
    }
    const timer = window.setTimeout(end, animated ? 220 : 0)
    finish.current = end
  }

  const start = (id: string, event: React.PointerEvent<HTMLElement>) => {
    if (disabled || event.button !== 0 || ids.length < 2) return
    finish.current?.()
    const rows = ids.flatMap((rowId): Row[] => {
      const element = elements.current.get(rowId)
      if (!element) return []
      const box = element.getBoundingClientRect()
      const [from, to] = axis === 'y' ? [box.top, box.bottom] : [box.left, box.right]
      return [{ id: rowId, element, start: from, end: to, style: element.style.cssText }]
    })
    const from = rows.findIndex(row => row.id === id)
    if (from < 0 || rows.length < 2) return

    event.preventDefault()
    event.currentTarget.focus()
    event.currentTarget.setPointerCapture(event.pointerId)
    const transition = isAnimated() ? settling : 'none'
    for (const row of rows) {
      row.element.dataset.sortableState = row.id === id ? 'dragging' : 'idle'
      row.element.style.transition = row.id === id ? 'none' : transition
    }
    const at = axis === 'y' ? event.clientY : event.clientX
    const scrolled = scrollOffset(rows[from].element, axis)
    drag.current = {
      rows,
      from,
      to: from,
      pointer: { from: at, now: at },
      scrolled,
      moved: false,
      frame: requestAnimationFrame(follow),
    }
  }

  /** The dragged row follows the pointer, and the others make room. */
  const moveRows = (current: Drag) => {
    const { rows, from, pointer, scrolled } = current
    const row = rows[from]
    const travelled = pointer.now - pointer.from
    if (Math.abs(travelled) >= 5) current.moved = true
    if (!current.moved) return
    const offset = travelled + scrollOffset(row.element, axis) - scrolled
    row.element.style.transform = translate(axis, offset)
    current.to = targetIndex(rows, from, offset)
    displace(rows, from, current.to, axis)
  }

  /** Runs on every frame of a drag, because the page may scroll under a resting pointer. */
  const follow = () => {
    const { current } = drag
    if (!current) return
    const { rows, from, pointer } = current
    if (current.moved) scrollNearEdge(rows[from].element, pointer.now, axis)
    moveRows(current)
    current.frame = requestAnimationFrame(follow)
  }

  const cancel = useRef(release)
  cancel.current = release
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !drag.current) return
      event.preventDefault()
      event.stopPropagation()
      cancel.current(false)
    }
    window.addEventListener('keydown', onKey, true)
    return () => {
      window.removeEventListener('keydown', onKey, true)
      cancel.current(false)
      finish.current?.()
    }
  }, [])
  useEffect(() => {
    if (disabled) cancel.current(false)
  }, [disabled])

  return {
    row: (id: string) => ({
      ref(element: HTMLElement | null) {
        if (element) elements.current.set(id, element)
        else elements.current.delete(id)
      },
    }),
    handle: (id: string) => ({
      disabled: disabled || ids.length < 2,
      className: 'grip',
      onPointerDown: (event: React.PointerEvent<HTMLElement>) => start(id, event),
      onPointerMove(event: React.PointerEvent) {
        if (drag.current) drag.current.pointer.now = axis === 'y' ? event.clientY : event.clientX
      },
      onPointerUp: () => release(true),
      onLostPointerCapture: () => release(false),
      onKeyDown(event: React.KeyboardEvent) {
        const arrows: [string, string] =
          axis === 'y' ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight']
        if (!arrows.includes(event.key) || drag.current) return
        event.preventDefault()
        const index = ids.indexOf(id)
        const target = moveByKey(event.key, index, ids.length, arrows)
        if (target !== null && Math.abs(target - index) === 1) onMove(id, ids[target])
      },
    }),
  }
}

const settling = `transform ${motion.settle}s ${motion.settleEasing}`

/** A page may overrule the system's wish for reduced motion through its body's attributes. */
function isAnimated(): boolean {
  const { siteMotion, siteMotionMode } = document.body.dataset
  return siteMotion !== 'off' && (motionAllowed() || siteMotionMode === 'on')
}

/** How many other rows lie before the dragged one, judged by their centres. */
export function targetIndex(rows: Pick<Row, 'start' | 'end'>[], from: number, offset: number) {
  const centre = (rows[from].start + rows[from].end) / 2 + offset
  return rows.filter((row, index) => index !== from && (row.start + row.end) / 2 < centre).length
}

/** How far the dragged row moves to stand at the place `to`. */
export function offsetOfDragged(rows: Pick<Row, 'start' | 'end'>[], from: number, to: number) {
  if (to > from) return rows[to].end - rows[from].end
  return rows[to].start - rows[from].start
}

/** Moves the rows between the old and the new place aside. */
function displace(rows: Row[], from: number, to: number, axis: 'x' | 'y'): void {
  const next = rows[from + 1]
  const room = next ? next.start - rows[from].start : rows[from].end - rows[from - 1].end
  rows.forEach(({ element }, index) => {
    if (index === from) return
    const shift = index > from && index <= to ? -room : index < from && index >= to ? room : 0
    element.style.transform = shift ? translate(axis, shift) : ''
    if (element.dataset.sortableState !== 'settling') {
      element.dataset.sortableState = shift ? 'displaced' : 'idle'
    }
  })
}

function translate(axis: 'x' | 'y', distance: number): string {
  return axis === 'y' ? `translateY(${distance}px)` : `translateX(${distance}px)`
}

/** The scrolling boxes around a row, the nearest first. */
function scrollers(row: HTMLElement, axis: 'x' | 'y'): HTMLElement[] {
  const found: HTMLElement[] = []
  for (let box = row.parentElement; box && box !== document.body; box = box.parentElement) {
    const style = getComputedStyle(box)
    const scrolls = /auto|scroll/.test(axis === 'y' ? style.overflowY : style.overflowX)
    const longer =
      axis === 'y' ? box.scrollHeight > box.clientHeight : box.scrollWidth > box.clientWidth
    if (scrolls && longer) found.push(box)
  }
  return found
}

function scrollOffset(row: HTMLElement, axis: 'x' | 'y'): number {
  const [property, page] =
    axis === 'y' ? (['scrollTop', 'scrollY'] as const) : (['scrollLeft', 'scrollX'] as const)
  return scrollers(row, axis).reduce((sum, box) => sum + box[property], window[page])
}

/** How fast to scroll for a pointer `depth` pixels inside the band along an edge. */
const speed = (depth: number) => Math.min(16, Math.max(2, depth / 3))

function scrollNearEdge(row: HTMLElement, pointer: number, axis: 'x' | 'y'): void {
  const scrollBy = (box: Element | Window, step: number) =>
    box.scrollBy(axis === 'y' ? { top: step } : { left: step })
  const step = (start: number, end: number) => {
    if (pointer < start + nearEdge) return -speed(start + nearEdge - pointer)
    if (pointer > end - nearEdge) return speed(pointer - end + nearEdge)
    return 0
  }
  const property = axis === 'y' ? 'scrollTop' : 'scrollLeft'
  for (const box of scrollers(row, axis)) {
    const edges = box.getBoundingClientRect()
    const wanted = axis === 'y' ? step(edges.top, edges.bottom) : step(edges.left, edges.right)
    const before = box[property]
    if (wanted) scrollBy(box, wanted)
    if (box[property] !== before) return
  }
  if (document.body.style.overflow === 'hidden') return
  const wanted = step(0, axis === 'y' ? window.innerHeight : window.innerWidth)
  if (wanted) scrollBy(window, wanted)
}
