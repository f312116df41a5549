import { type PointerEvent, type RefObject, useRef, useState } from 'react'
import { clamp } from '../../model/limits'

export type Dock = 'left' | 'top' | 'right'

const storageKey = 'ai-canvas-palette-dock'
const docks: readonly string[] = ['left', 'top', 'right'] satisfies Dock[]

/** How far the pointer travels before the bar comes along, and how near the upper edge it docks there. */
const threshold = 5
const topEdge = 84

function storedDock(): Dock {
  const stored = localStorage.getItem(storageKey) ?? ''
  return docks.includes(stored) ? (stored as Dock) : 'left'
}

/** Lets a bar be dragged to another side of the element around it; the side is remembered. */
export function useDock(bar: RefObject<HTMLElement | null>) {
  const [dock, setDock] = useState(storedDock)
  const [isDragged, setDragged] = useState(false)
  const press = useRef<{ x: number; y: number; isDrag: boolean } | null>(null)

  const finish = () => {
    if (bar.current) bar.current.style.cssText = ''
    press.current = null
    setDragged(false)
  }
  const moved = ({ clientX, clientY }: PointerEvent) => {
    const stage = bar.current?.parentElement?.getBoundingClientRect()
    if (!press.current || !bar.current || !stage) return
    const { x, y } = press.current
    if (!press.current.isDrag && Math.hypot(clientX - x, clientY - y) < threshold) return
    press.current.isDrag = true
    setDragged(true)
    const { offsetWidth, offsetHeight, style } = bar.current
    const left = clamp(clientX - stage.left - 16, 0, Math.max(0, stage.width - offsetWidth))
    const top = clamp(clientY - stage.top - 12, 0, Math.max(0, stage.height - offsetHeight))
    style.cssText = `inset: ${top}px auto auto ${left}px; translate: none`
  }
  const released = ({ clientX, clientY }: PointerEvent) => {
    const stage = bar.current?.parentElement?.getBoundingClientRect()
    if (press.current?.isDrag && stage) {
      const side = clientX - stage.left < stage.width / 2 ? 'left' : 'right'
      const next = clientY - stage.top < topEdge ? 'top' : side
      localStorage.setItem(storageKey, next)
      setDock(next)
    }
    finish()
  }

  const handle = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0) return
      event.currentTarget.setPointerCapture(event.pointerId)
      press.current = { x: event.clientX, y: event.clientY, isDrag: false }
    },
    onPointerMove: moved,
    onPointerUp: released,
    onPointerCancel: finish,
  }
  return { dock, isDragged, handle }
}
