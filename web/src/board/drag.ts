import type { Point } from '../model/types'

interface Drag {
  /** How far the pointer is from where it was pressed. */
  move(by: Point, event: PointerEvent): void
  end(by: Point, event: PointerEvent): void
  /** Escape, or the system took the pointer away. */
  cancel?(): void
}

/** Follows a pressed pointer until it is let go. */
export function followPress(
  { pointerId, clientX, clientY, currentTarget }: React.PointerEvent<Element>,
  { move, end, cancel }: Drag,
): void {
  const ended = new AbortController()
  const { signal } = ended
  const by = (event: PointerEvent) => ({
    x: event.clientX - clientX,
    y: event.clientY - clientY,
  })
  const stop = () => {
    ended.abort()
    cancel?.()
  }
  const listen = (name: string, listener: (event: PointerEvent) => void) =>
    currentTarget.addEventListener(name, listener as EventListener, { signal })

  currentTarget.setPointerCapture(pointerId)
  listen('pointermove', event => move(by(event), event))
  listen('pointerup', event => {
    ended.abort()
    end(by(event), event)
  })
  listen('pointercancel', stop)
  window.addEventListener(
    'keydown',
    event => {
      if (event.key !== 'Escape') return
      event.stopPropagation()
      stop()
    },
    { signal, capture: true },
  )
}
