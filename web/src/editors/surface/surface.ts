import { createStore, type StoreApi } from 'zustand/vanilla'
import { turnOf } from '../../host/wheel'
import type { Size } from '../../model/geometry/box'
import { fitted, placeInRoom } from '../../model/geometry/magnify'
import { scaleAround } from '../../model/geometry/view'
import { clamp } from '../../model/limits'
import type { Box, Point, View } from '../../model/types'
import { takesKeys } from '../../ui/keys'
import type { Drawing, Layer, SurfaceTask } from './task'

export interface SurfaceState {
  /** At a scale of 1 the picture fits its room; x and y shift it on the screen. */
  view: View
  isDrawing: boolean
}

/** The elements that a surface works with. */
export interface SurfaceParts {
  /** Takes the presses. */
  stage: HTMLElement
  /** For what lies over the picture, and for the drawing under way. */
  canvases: readonly [HTMLCanvasElement, HTMLCanvasElement]
  ring: HTMLElement
}

/** A picture that is drawn on. It works without React and writes styles once a frame. */
export interface Surface {
  readonly state: StoreApi<SurfaceState>
  /** Where a pointer stands in the picture, at its edge when it is outside. */
  pointOf(pointer: { clientX: number; clientY: number }): Point
  /** Around the middle of the room. */
  zoomBy(factor: number): void
  fit(): void
  /** Moves a place of the picture to the middle when it lies outside of the room or close to its edge. */
  reveal(point: Point): void
  redraw(): void
  /** Works on these elements from now on, for the task of each moment. */
  attach(parts: SurfaceParts, task: () => SurfaceTask): () => void
}

const scales = { min: 0.2, max: 8 }
/** From the edge of the room. */
const nearEdge = 18
/** A press so far beside the picture counts as one at its edge, in pixels of the screen. */
const beside = 24
/** Drawing over a picture takes longer than a frame where no graphics card helps, so the drawing moves along that long. */
const movedFor = 100

export function createSurface(): Surface {
  const state = createStore<SurfaceState>(() => ({ view: fitted, isDrawing: false }))
  let parts: SurfaceParts | undefined
  let task: () => SurfaceTask
  let room: Size = { width: 0, height: 0 }
  let orderHeight = 0
  let frame = 0
  /** Where the picture lay when what lies over it was drawn last; missing when that is out of date. */
  let drawn: Box | undefined
  let redrawTimer: ReturnType<typeof setTimeout> | undefined
  let isSpaceHeld = false
  /** One press at a time, with all of its pointer's moves until it ends. */
  let held: (Drawing & { pointer: number }) | undefined

  const box = (view = state.getState().view): Box => {
    const { picture, listWidth } = task()
    return placeInRoom(picture, room, view, { listWidth, orderHeight })
  }
  const schedule = () => {
    frame ||= requestAnimationFrame(draw)
  }
  const redraw = () => {
    drawn = undefined
    schedule()
  }
  const show = (view: View) => {
    state.setState({ view })
    schedule()
  }

  function draw(): void {
    frame = 0
    if (!parts || room.width === 0) return
    const { stage, canvases, ring } = parts
    const { picture, brush = 0, draw: drawOver } = task()
    const { x, y, width, height } = box()
    for (const [name, value] of Object.entries({ x, y, width, height })) {
      stage.style.setProperty(`--picture-${name}`, `${value}px`)
    }
    ring.style.setProperty('--ring', `${(brush * width) / picture.width}px`)
    if (!drawOver) return
    const [over] = canvases
    if (drawn) {
      const scale = width / drawn.width
      const [left, top] = [x - drawn.x * scale, y - drawn.y * scale]
      over.style.transform = `translate(${left}px, ${top}px) scale(${scale})`
      redrawTimer ??= setTimeout(redraw, movedFor)
    } else {
      clearTimeout(redrawTimer)
      redrawTimer = undefined
      over.style.transform = ''
      drawOver(openLayer(over))
      drawn = { x, y, width, height }
    }
  }

  /** Empties a canvas as large as the room, whose units are pixels of the picture from now on. */
  function openLayer(canvas: HTMLCanvasElement): Layer {
    const { devicePixelRatio: ratio } = window
    const context = canvas.getContext('2d')
    if (!context) throw new Error('无法创建编辑画布')
    // Setting a size empties the canvas and forgets its state.
    canvas.width = Math.round(room.width * ratio)
    canvas.height = Math.round(room.height * ratio)
    const { x, y, width } = box()
    const { picture } = task()
    const scale = width / picture.width
    context.setTransform(scale * ratio, 0, 0, scale * ratio, x * ratio, y * ratio)
    context.beginPath()
    context.rect(0, 0, picture.width, picture.height)
    context.clip()
    return { context, hair: 1 / scale }
  }

  function place({ clientX, clientY }: { clientX: number; clientY: number }): Point {
    const edges = parts?.stage.getBoundingClientRect()
    return { x: clientX - (edges?.left ?? 0), y: clientY - (edges?.top ?? 0) }
  }

  function pointOf(pointer: { clientX: number; clientY: number }): Point {
    const { picture } = task()
    const { x, y, width, height } = box()
    const at = place(pointer)
    return {
      x: clamp(((at.x - x) / width) * picture.width, 0, picture.width),
      y: clamp(((at.y - y) / height) * picture.height, 0, picture.height),
    }
  }

  /** Also a little beside it: what is to reach the edge begins there. */
  function isOnPicture(pointer: PointerEvent): boolean {
    const { x, y, width, height } = box()
    const at = place(pointer)
    const isWithin = (value: number, start: number, length: number) =>
      value >= start - beside && value <= start + length + beside
    return isWithin(at.x, x, width) && isWithin(at.y, y, height)
  }

  /** What lies under `at`, a place of the stage, stays there. */
  function zoom(factor: number, at: Point = { x: room.width / 2, y: room.height / 2 }): void {
    if (held) return
    const { view } = state.getState()
    const middle = box(fitted)
    const fromMiddle = {
      x: at.x - middle.x - middle.width / 2,
      y: at.y - middle.y - middle.height / 2,
    }
    show(scaleAround(view, fromMiddle, clamp(view.scale * factor, scales.min, scales.max)))
  }

  /** Moves the picture along with the pointer. */
  function moving(press: PointerEvent): Drawing {
    const { view } = state.getState()
    const start = place(press)
    return {
      move(_, event) {
        const { x, y } = place(event)
        show({ ...view, x: view.x + x - start.x, y: view.y + y - start.y })
      },
    }
  }

  function press(event: PointerEvent): void {
    if (held || !parts) return
    const { hand = false, rightMoves = false, press: begin } = task()
    const { stage, canvases } = parts
    const isMoving =
      event.button === 1 ||
      (event.button === 2 && rightMoves) ||
      (event.button === 0 && (isSpaceHeld || hand))
    // What lies over the picture may take presses of its own, but not those that move the picture.
    const mayDraw = event.button === 0 && event.target === stage && isOnPicture(event)
    if (!isMoving && !(mayDraw && begin)) return
    if (isMoving) event.stopPropagation()
    // The middle button would begin to scroll.
    if (event.button === 1) event.preventDefault()
    const drawing = isMoving
      ? moving(event)
      : begin?.(pointOf(event), event, openLayer(canvases[1]))
    if (!drawing) return
    held = { ...drawing, pointer: event.pointerId }
    stage.setPointerCapture(event.pointerId)
    stage.toggleAttribute('data-moves', isMoving)
    state.setState({ isDrawing: !isMoving })
  }

  function move(event: PointerEvent): void {
    if (!parts) return
    const { x, y } = place(event)
    if (event.pointerId === held?.pointer) {
      const steps = event.getCoalescedEvents()
      held.move?.((steps.length > 0 ? steps : [event]).map(pointOf), event)
    }
    parts.ring.style.translate = `${x}px ${y}px`
  }

  function letGo(how: 'end' | 'cancel'): void {
    const drawing = held
    if (!drawing || !parts) return
    held = undefined
    parts.stage.removeAttribute('data-moves')
    drawing[how]?.()
    // Emptied together with the next drawing of what lies below, so that nothing flickers between the two. WebKit goes
    // on showing a canvas that has no size any more.
    const [, running] = parts.canvases
    redraw()
    requestAnimationFrame(() => {
      if (parts && !held) openLayer(running)
    })
    state.setState({ isDrawing: false })
  }

  function release(event: PointerEvent): void {
    if (event.pointerId === held?.pointer) letGo(event.type === 'pointerup' ? 'end' : 'cancel')
  }

  function holdSpace(isHeld: boolean): void {
    isSpaceHeld = isHeld
    parts?.stage.toggleAttribute('data-grab', isHeld)
  }

  function pressKey(event: KeyboardEvent): void {
    const { target, key } = event
    if (key === 'Escape' && held) {
      event.preventDefault()
      letGo('cancel')
    } else if (key === ' ' && !takesKeys(target) && !(target as Element).closest('button')) {
      event.preventDefault()
      holdSpace(true)
    }
  }

  function turnWheel(event: WheelEvent): void {
    event.preventDefault()
    zoom(task().wheelGrowth(turnOf(event), event), place(event))
  }

  return {
    state,
    pointOf,
    redraw,
    zoomBy: factor => zoom(factor),
    fit() {
      if (!held) show(fitted)
    },
    reveal(point) {
      const { picture } = task()
      const { x, y, width, height } = box()
      const at = {
        x: x + (point.x / picture.width) * width,
        y: y + (point.y / picture.height) * height,
      }
      const isNear = (place: number, side: number) => place < nearEdge || place > side - nearEdge
      if (!isNear(at.x, room.width) && !isNear(at.y, room.height)) return
      const { view } = state.getState()
      show({ ...view, x: view.x + room.width / 2 - at.x, y: view.y + room.height / 2 - at.y })
    },

    attach(newParts, newTask) {
      parts = newParts
      task = newTask
      const { stage, canvases } = parts
      const dialog = stage.closest<HTMLElement>('[role="dialog"]') ?? stage
      const gone = new AbortController()
      const { signal } = gone
      const order = dialog.querySelector<HTMLElement>('.room-order')
      const observer = new ResizeObserver(() => {
        room = { width: stage.clientWidth, height: stage.clientHeight }
        orderHeight = order?.offsetHeight ?? 0
        redraw()
      })
      observer.observe(stage)
      if (order) observer.observe(order)
      stage.addEventListener('pointerdown', press, { signal })
      stage.addEventListener('pointermove', move, { signal })
      stage.addEventListener('pointerup', release, { signal })
      stage.addEventListener('pointercancel', release, { signal })
      stage.addEventListener('contextmenu', event => event.preventDefault(), { signal })
      stage.addEventListener('wheel', turnWheel, { signal, passive: false })
      dialog.addEventListener('keydown', pressKey, { signal })
      dialog.addEventListener('keyup', ({ key }) => key === ' ' && holdSpace(false), { signal })
      dialog.addEventListener(
        'focusout',
        ({ relatedTarget }) => {
          if (!dialog.contains(relatedTarget as Node | null)) holdSpace(false)
        },
        { signal },
      )
      return () => {
        letGo('cancel')
        gone.abort()
        observer.disconnect()
        cancelAnimationFrame(frame)
        clearTimeout(redrawTimer)
        frame = 0
        drawn = undefined
        redrawTimer = undefined
        // Browsers keep the pixels until the element is collected, unless it has no size.
        for (const canvas of canvases) canvas.width = 0
        parts = undefined
      }
    },
  }
}
