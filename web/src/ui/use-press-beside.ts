import { type MouseEvent, type PointerEvent, useRef } from 'react'

/**
 * For the darkened page around a panel: a click there closes it. A press that begins in the panel and ends beside it, as
 * when selecting text, closes nothing.
 */
export function usePressBeside(onClose: () => void) {
  const pressed = useRef<EventTarget>(null)
  return {
    onPointerDown(event: PointerEvent) {
      event.stopPropagation()
      pressed.current = event.target
    },
    onClick(event: MouseEvent) {
      event.stopPropagation()
      const isBeside = event.target === event.currentTarget && pressed.current === event.target
      if (isBeside) onClose()
    },
  }
}
