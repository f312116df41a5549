import { type RefObject, useEffect } from 'react'
import { motion, motionAllowed } from './motion'

const pressable = 'button, a[href], [role="button"], [data-press]'
/** Wires hang on ports, and an open list on its choice field. */
const still = ':disabled, [data-port], [role="combobox"]'

/**
 * Controls inside the element give way to a press and spring back, and a soft light follows the mouse over
 * elements marked `data-light`. Nothing of it runs with reduced motion.
 */
export function usePressFeedback(scope: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = scope.current
    if (!element) return
    const ended = new AbortController()
    followPresses(element, ended.signal)
    followMouse(element, ended.signal)
    return () => ended.abort()
  }, [scope])
}

function followPresses(scope: HTMLElement, signal: AbortSignal): void {
  let pressed: { control: HTMLElement; x: number; y: number; animation: Animation } | null = null

  const press = (target: EventTarget | null, x = 0, y = 0) => {
    const control = target instanceof Element ? target.closest<HTMLElement>(pressable) : null
    if (!control || !motionAllowed() || control.matches(still)) return
    const animation = control.animate([{ scale: 1 }, { scale: motion.pressScale }], {
      duration: motion.press * 1000,
      fill: 'forwards',
    })
    pressed = { control, x, y, animation }
  }
  const release = () => {
    if (!pressed) return
    pressed.animation.cancel()
    pressed.control.animate(
      [{ scale: motion.pressScale }, { scale: motion.reboundScale, offset: 0.6 }, { scale: 1 }],
      { duration: motion.release * 1000, easing: motion.easing },
    )
    pressed = null
  }

  scope.addEventListener(
    'pointerdown',
    event => {
      if (event.button === 0) press(event.target, event.clientX, event.clientY)
    },
    { signal },
  )
  window.addEventListener(
    'pointermove',
    event => {
      if (pressed && Math.hypot(event.clientX - pressed.x, event.clientY - pressed.y) > 10)
        release()
    },
    { signal },
  )
  scope.addEventListener(
    'keydown',
    event => {
      if (!event.repeat && (event.key === 'Enter' || event.key === ' ')) press(event.target)
    },
    { signal },
  )
  for (const event of ['pointerup', 'pointercancel', 'keyup', 'blur']) {
    window.addEventListener(event, release, { signal })
  }
}

/** Moves the light of a marked element towards the mouse, a part of the way on every frame. */
function followMouse(scope: HTMLElement, signal: AbortSignal): void {
  let lit: HTMLElement | null = null
  let target = { x: 0, y: 0 }
  let shown = target
  let frame = 0
  let before = 0

  const step = (now: number) => {
    const part = 1 - Math.exp((-motion.lightRate * (now - before)) / 1000)
    before = now
    shown = { x: shown.x + (target.x - shown.x) * part, y: shown.y + (target.y - shown.y) * part }
    lit?.style.setProperty('--light-x', `${shown.x}px`)
    lit?.style.setProperty('--light-y', `${shown.y}px`)
    const near = Math.hypot(target.x - shown.x, target.y - shown.y) < 0.2
    frame = near || !lit || document.hidden ? 0 : requestAnimationFrame(step)
  }

  scope.addEventListener(
    'pointermove',
    event => {
      const mouse = event.pointerType === 'mouse' && motionAllowed()
      const element =
        mouse && event.target instanceof Element
          ? event.target.closest<HTMLElement>('[data-light]')
          : null
      if (element) {
        const box = element.getBoundingClientRect()
        target = { x: event.clientX - box.left, y: event.clientY - box.top }
      }
      if (element !== lit) {
        lit?.removeAttribute('data-lit')
        element?.setAttribute('data-lit', '')
        lit = element
        shown = target
      }
      if (lit && !frame) {
        before = performance.now()
        frame = requestAnimationFrame(step)
      }
    },
    { signal },
  )
  signal.addEventListener('abort', () => cancelAnimationFrame(frame))
}
