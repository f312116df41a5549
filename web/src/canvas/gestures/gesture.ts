import type { StoreApi } from 'zustand/vanilla'
import type { Point } from '../../model/types'
import type { Scene } from '../scene'
import type { Viewport } from '../viewport'

/** What one press and the moves after it do. Places are pixels of the stage. */
export interface Gesture {
  /** Stands on the stage as `data-gesture` while it runs; style sheets use it. */
  name: 'pan' | 'move' | 'marquee' | 'wire' | 'cut' | 'resize' | 'lift'
  /** How far the pointer has to travel first; a release before that is a click. */
  threshold?: number
  begin?(): void
  /** At most once a frame. Also when the canvas changed below a pointer that rests. */
  draw(at: Point, event: PointerEvent): void
  end(at: Point, event: PointerEvent): void
  /** Takes back what was drawn. */
  cancel(): void
  click?(event: PointerEvent): void
  /** Cancelled when the window loses the focus. */
  needsFocus?: boolean
}

export interface Gestures {
  start(press: PointerEvent, gesture: Gesture): void
  /** Ends the running gesture as if it had never begun; false when there is none. */
  cancel(): boolean
  readonly isRunning: boolean
}

/** After a press that has moved something WebKit still clicks what lay below it, in the same moment: a film would play. */
function ignoreClick(): void {
  const ignore = (event: Event) => event.stopPropagation()
  window.addEventListener('click', ignore, { capture: true })
  setTimeout(() => window.removeEventListener('click', ignore, { capture: true }))
}

/** Runs one gesture at a time, outside React: it writes styles while it lasts and edits once at its end. */
export function createGestures(viewport: Viewport, scene: StoreApi<Scene>): Gestures {
  let running: { cancel(): void } | null = null

  function start(press: PointerEvent, gesture: Gesture): void {
    running?.cancel()
    const { stage } = viewport
    if (!stage) return
    const ended = new AbortController()
    let last = press
    let hasBegun = false
    let frame = 0

    const begin = () => {
      hasBegun = true
      // Moves outside the window count, and no click reaches what lies below the release.
      stage.setPointerCapture(press.pointerId)
      stage.dataset.gesture = gesture.name
      gesture.begin?.()
    }
    const draw = () => {
      frame = 0
      gesture.draw(viewport.pointOf(last), last)
    }
    const schedule = () => {
      if (hasBegun) frame ||= requestAnimationFrame(draw)
    }
    const stop = (finish: () => void) => {
      running = null
      ended.abort()
      unsubscribe()
      cancelAnimationFrame(frame)
      if (stage.hasPointerCapture(press.pointerId)) stage.releasePointerCapture(press.pointerId)
      finish()
      // Not before: some ports are there only while a wire looks for one.
      delete stage.dataset.gesture
    }
    const cancel = () =>
      stop(() => {
        if (hasBegun) gesture.cancel()
      })

    const unsubscribe = scene.subscribe(schedule)
    running = { cancel }
    const listen = (type: string, listener: (event: PointerEvent) => void) =>
      window.addEventListener(
        type,
        event => {
          if ((event as PointerEvent).pointerId === press.pointerId) listener(event as PointerEvent)
        },
        { signal: ended.signal },
      )
    listen('pointermove', event => {
      last = event
      const travelled = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY)
      if (!hasBegun && travelled >= (gesture.threshold ?? 0)) begin()
      schedule()
    })
    listen('pointerup', event =>
      stop(() => {
        if (hasBegun) {
          ignoreClick()
          gesture.end(viewport.pointOf(event), event)
        } else gesture.click?.(event)
      }),
    )
    listen('pointercancel', cancel)
    listen('lostpointercapture', cancel)
    // WebKit marks words on the way, which would be copied in place of the cards.
    window.addEventListener('selectstart', event => event.preventDefault(), {
      signal: ended.signal,
    })
    if (gesture.needsFocus) window.addEventListener('blur', cancel, { signal: ended.signal })
    if (!gesture.threshold) begin()
  }

  return {
    start,
    cancel() {
      if (!running) return false
      running.cancel()
      return true
    },
    get isRunning() {
      return running !== null
    },
  }
}
