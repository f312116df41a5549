import type { CSSProperties } from 'react'
import { createStore, type StoreApi } from 'zustand/vanilla'
import type { Size } from '../model/geometry/box'
import { backgroundPattern, zoomLevel } from '../model/geometry/view'
import type { Point, View } from '../model/types'
import type { CanvasSession } from '../store/session'
import { motion, motionAllowed } from '../ui/motion'

/** The view as it came to rest last, and the size of the stage. */
export interface SettledView {
  view: View
  stage: Size
}

export interface Viewport {
  /** What is drawn now; on its way to `target` while an animation runs. */
  readonly shown: View
  readonly target: View
  /** Of the stage; 0 until it was laid out. */
  readonly size: Size
  /** The element that takes presses; null while the canvas is not on the page. */
  readonly stage: HTMLElement | null
  /** Holds everything that lies on the canvas, in graph units. */
  readonly layer: HTMLElement | null
  /** Panning updates it on the way, zooming only at its end. */
  readonly settled: StoreApi<SettledView>
  /** Jumps. */
  change(view: View): void
  /** Glides, where motion is allowed and the canvas is not too full. */
  move(view: View): void
  /** Stops a running animation where it is. */
  interrupt(): void
  /** Calls `listener` after every change of what is drawn, until the returned function is called. */
  follow(listener: () => void): () => void
  /** Where a pointer stands on the stage. */
  pointOf(pointer: { clientX: number; clientY: number }): Point
  /** Draws into these elements from now on. */
  attach(stage: HTMLElement, layer: HTMLElement): () => void
}

const restAfter = 150

const sameView = (a: View, b: View) => a.x === b.x && a.y === b.y && a.scale === b.scale

const between = (from: View, to: View, part: number): View => ({
  x: from.x + (to.x - from.x) * part,
  y: from.y + (to.y - from.y) * part,
  scale: from.scale + (to.scale - from.scale) * part,
})

/** For an element that gets the class `is-scaled`: the viewport keeps the value from then on. */
export function scaleStyle({ shown }: Viewport, isScaled: boolean): CSSProperties {
  return isScaled ? ({ '--inverse-scale': 1 / shown.scale } as CSSProperties) : {}
}

/** The view of one open canvas. It writes the layer's transform itself, one style a frame. */
export function createViewport(session: CanvasSession): Viewport {
  const { state } = session
  let target = state.getState().view
  let shown = target
  let size: Size = { width: 0, height: 0 }
  /** Kept, because asking makes the browser lay out everything that has changed since. */
  let edges: DOMRect | undefined
  const settled = createStore<SettledView>(() => ({ view: shown, stage: size }))

  let stage: HTMLElement | null = null
  let layer: HTMLElement | null = null
  let scaled: Iterable<Element> = []
  let frame = 0
  let restTimer: ReturnType<typeof setTimeout> | undefined
  let glide: { from: View; timing: KeyframeEffect; clock: Animation } | undefined
  let drawnScale = 0
  const followers = new Set<() => void>()

  function draw(): void {
    frame = 0
    if (!stage || !layer) return
    if (glide) {
      const part = glide.timing.getComputedTiming().progress
      if (part === null || part === 1) stopGliding()
      shown = glide && typeof part === 'number' ? between(glide.from, target, part) : target
    }
    layer.style.transform = `translate(${shown.x}px, ${shown.y}px) scale(${shown.scale})`
    if (shown.scale !== drawnScale) {
      drawnScale = shown.scale
      stage.dataset.level = zoomLevel(shown.scale)
      for (const element of scaled as Iterable<HTMLElement>) {
        element.style.setProperty('--inverse-scale', String(1 / shown.scale))
      }
    }
    const pattern = backgroundPattern(state.getState().background, shown)
    if (pattern) {
      stage.style.backgroundSize = `${pattern.spacing}px ${pattern.spacing}px`
      stage.style.backgroundPosition = `${pattern.x}px ${pattern.y}px`
    }
    for (const follower of followers) follower()
    waitForRest()
    if (glide) schedule()
  }

  function forgetEdges(): void {
    edges = undefined
  }

  function schedule(): void {
    frame ||= requestAnimationFrame(draw)
  }

  function waitForRest(): void {
    if (shown.scale !== settled.getState().view.scale) {
      clearTimeout(restTimer)
      restTimer = undefined
    }
    restTimer ??= setTimeout(() => {
      restTimer = undefined
      settled.setState({ view: shown, stage: size })
    }, restAfter)
  }

  function stopGliding(): void {
    glide?.clock.cancel()
    glide = undefined
  }

  function change(view: View): void {
    stopGliding()
    target = view
    shown = view
    session.setView(view)
    schedule()
  }

  function mayGlide(): boolean {
    const { nodes, links, notes = [] } = state.getState().graph
    return motionAllowed() && nodes.length + links.length + notes.length <= motion.maxAnimatedItems
  }

  function takeSavedView(view: View): void {
    if (view === target) return
    stopGliding()
    target = view
    shown = view
  }

  return {
    settled,
    get shown() {
      return shown
    },
    get target() {
      return target
    },
    get size() {
      return size
    },
    get stage() {
      return stage
    },
    get layer() {
      return layer
    },
    change,

    move(view) {
      if (!mayGlide() || sameView(view, shown)) return change(view)
      stopGliding()
      target = view
      session.setView(view)
      const timing = new KeyframeEffect(null, null, {
        duration: motion.view * 1000,
        easing: motion.easing,
      })
      const clock = new Animation(timing)
      clock.play()
      glide = { from: shown, timing, clock }
      schedule()
    },

    interrupt() {
      if (glide) change(shown)
    },

    follow(listener) {
      followers.add(listener)
      return () => followers.delete(listener)
    },

    pointOf({ clientX, clientY }) {
      edges ??= stage?.getBoundingClientRect()
      return { x: clientX - (edges?.left ?? 0), y: clientY - (edges?.top ?? 0) }
    },

    attach(newStage, newLayer) {
      stage = newStage
      layer = newLayer
      scaled = layer.getElementsByClassName('is-scaled')
      drawnScale = 0
      size = { width: stage.clientWidth, height: stage.clientHeight }
      takeSavedView(state.getState().view)
      draw()
      settled.setState({ view: shown, stage: size })

      const observer = new ResizeObserver(([{ contentRect }]) => {
        size = { width: contentRect.width, height: contentRect.height }
        forgetEdges()
        schedule()
      })
      observer.observe(stage)
      newStage.addEventListener('pointerenter', forgetEdges)
      const unsubscribe = state.subscribe(({ view, background }, before) => {
        if (view === before.view && background === before.background) return
        takeSavedView(view)
        schedule()
      })
      return () => {
        observer.disconnect()
        newStage.removeEventListener('pointerenter', forgetEdges)
        unsubscribe()
        stopGliding()
        cancelAnimationFrame(frame)
        clearTimeout(restTimer)
        stage = null
        layer = null
        scaled = []
      }
    },
  }
}
