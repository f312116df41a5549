import { groupFrame } from '../../model/geometry/items'
import type { Box, Id, Point } from '../../model/types'
import type { Editor } from '../editor'
import { type Scene, type SceneGroup, type SceneWire, sceneWire } from '../scene'

export interface Displaced {
  /** Draws these cards and notes at other places, with the wires and group frames that hang on them. */
  draw(places: ReadonlyMap<Id, Box>): void
  /** Draws everything where the graph has it. */
  restore(): void
}

const translateBy = ({ x, y }: Point) => `${x}px ${y}px`

function drawWire(element: Element | undefined, path: string, shift?: Point): void {
  if (!(element instanceof SVGElement)) return
  element.style.transform = shift ? `translate(${shift.x}px, ${shift.y}px)` : ''
  for (const line of element.children) line.setAttribute('d', path)
}

function drawFrame(element: Element | undefined, frame: Box): void {
  if (!(element instanceof HTMLElement)) return
  element.style.left = `${frame.x}px`
  element.style.top = `${frame.y}px`
  element.style.width = `${frame.width}px`
  element.style.height = `${frame.height}px`
}

/** Shows a move while it lasts. The graph stays as it is, and React renders nothing. */
export function createDisplaced({ scene, viewport }: Editor): Displaced {
  const elements = new Map<string, Element>()
  let seen: Scene | undefined
  let wires: SceneWire[] = []
  let groups: SceneGroup[] = []
  let moved: ReadonlyMap<Id, Box> = new Map()

  function collect(now: Scene, places: ReadonlyMap<Id, Box>): void {
    seen = now
    wires = [...now.wires.values()].filter(
      ({ link }) => places.has(link.from.nodeId) || places.has(link.to.nodeId),
    )
    groups = now.groups.filter(({ group }) => group.memberIds.some(id => places.has(id)))
    elements.clear()
    for (const element of viewport.layer?.querySelectorAll<HTMLElement>('[data-id]') ?? []) {
      elements.set(element.dataset.id ?? '', element)
    }
  }

  function shiftOf(now: Scene, id: Id): Point | undefined {
    const [place, before] = [moved.get(id), now.boxes.get(id)]
    return place && before && { x: place.x - before.x, y: place.y - before.y }
  }

  function drawWires(now: Scene): void {
    for (const wire of wires) {
      const element = elements.get(wire.link.id)
      const [a, b] = [shiftOf(now, wire.link.from.nodeId), shiftOf(now, wire.link.to.nodeId)]
      if (a && b && a.x === b.x && a.y === b.y) drawWire(element, wire.path, a)
      else {
        const drawn = sceneWire(now, id => moved.get(id) ?? now.boxes.get(id), wire.link)
        if (drawn) drawWire(element, drawn.path)
      }
    }
  }

  return {
    draw(places) {
      const now = scene.getState()
      if (now !== seen) collect(now, places)
      moved = places
      for (const id of places.keys()) {
        const [element, shift] = [elements.get(id), shiftOf(now, id)]
        if (shift && element instanceof HTMLElement) element.style.translate = translateBy(shift)
      }
      drawWires(now)
      const boxes = groups.length > 0 ? new Map([...now.boxes, ...places]) : now.boxes
      for (const { group } of groups) {
        const frame = groupFrame(group, boxes)
        if (frame) drawFrame(elements.get(group.id), frame)
      }
    },

    restore() {
      const now = scene.getState()
      for (const id of moved.keys()) {
        const element = elements.get(id)
        if (element instanceof HTMLElement) element.style.translate = ''
      }
      for (const { link } of wires) {
        const wire = now.wires.get(link.id)
        if (wire) drawWire(elements.get(link.id), wire.path)
      }
      for (const { group, frame } of now.groups) drawFrame(elements.get(group.id), frame)
    },
  }
}
