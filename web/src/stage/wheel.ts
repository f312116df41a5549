import type { Editor } from '../canvas/editor'
import { turnOf } from '../host/wheel'
import { wheelFactor, zoomAt } from '../model/geometry/view'

/** During these the canvas below the pointer must not change its size. */
const fixed = new Set(['cut', 'resize', 'lift'])

const scrolling = 'textarea:focus, .is-alone :is(textarea, [data-scrolls])'

/** A text that is being written scrolls itself, and so do those of the one selected card. */
function scrollsItself(target: EventTarget | null): boolean {
  const field = target instanceof Element ? target.closest(scrolling) : null
  return field !== null && field.scrollHeight > field.clientHeight
}

/** The wheel zooms at the pointer. React's own wheel listeners cannot keep the page from scrolling. */
export function listenToWheel({ viewport }: Editor, stage: HTMLElement): () => void {
  const zoom = (event: WheelEvent) => {
    // With Ctrl it is a pinch, or the browser would enlarge the page.
    if (!event.ctrlKey && scrollsItself(event.target)) return
    event.preventDefault()
    if (fixed.has(stage.dataset.gesture ?? '')) return
    const view = zoomAt(viewport.shown, viewport.pointOf(event), wheelFactor(turnOf(event)))
    if (view !== viewport.shown) viewport.change(view)
  }
  stage.addEventListener('wheel', zoom, { passive: false })
  return () => stage.removeEventListener('wheel', zoom)
}

/**
 * Focus and typing make the browser scroll to the field, and scrolled the stage would stand beside its own view. So
 * the view takes over what was scrolled.
 */
export function takeScroll({ viewport }: Editor, stage: HTMLElement): void {
  const { scrollLeft, scrollTop } = stage
  if (scrollLeft === 0 && scrollTop === 0) return
  stage.scrollTo(0, 0)
  const { x, y, scale } = viewport.shown
  viewport.change({ x: x - scrollLeft, y: y - scrollTop, scale })
}
