import { groupFrame } from '../../model/geometry/items'
import type { Box, Id } from '../../model/types'
import type { Editor } from '../editor'
import { type Scene, type SceneGroup, type SceneWire, sceneWire } from '../scene'

export interface Displaced {
  /** Draws these cards and notes at places that all lie the same way off, with the wires and frames that hang on them. */
  draw(places: ReadonlyMap<Id, Box>): void
  /** Draws everything where the graph has it. */
  restore(): void
}

const mark = 'data-moved'
let rule: CSSStyleRule | undefined

/**
 * From how many elements on one rule moves all that is marked. In Chromium a style for each of hundreds gets slower with
 * every step. For fewer the rule is slower, as its change makes the browser look through the whole page; in WebKit always.
 */
const sharedFrom = () => ('userAgentData' in navigator ? 80 : Number.POSITIVE_INFINITY)

function markedStyle(): CSSStyleDeclaration {
  if (!rule) {
    const sheet = new CSSStyleSheet()
    sheet.insertRule(`[${mark}] {}`)
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet]
    rule = sheet.cssRules[0] as CSSStyleRule
  }
  return rule.style
}

function drawWire(element: Element | undefined, path: string): void {
  for (const line of element?.children ?? []) line.setAttribute('d', path)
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
  const elements = new Map<string, HTMLElement | SVGElement>()
  let seen: Scene | undefined
  /** Cards, notes, and the wires between them. */
  let moved: (HTMLElement | SVGElement)[] = []
  /** Wires that hang on what moves by one end. */
  let wires: SceneWire[] = []
  let groups: SceneGroup[] = []
  const many = sharedFrom()

  function putBack(): void {
    for (const element of moved) {
      element.style.translate = ''
      element.removeAttribute(mark)
    }
    moved = []
  }

  function shift(translate: string): void {
    if (moved.length >= many) markedStyle().translate = translate
    else for (const element of moved) element.style.translate = translate
  }

  function collect(now: Scene, places: ReadonlyMap<Id, Box>): void {
    seen = now
    elements.clear()
    for (const element of viewport.layer?.querySelectorAll<HTMLElement>('[data-id]') ?? []) {
      elements.set(element.dataset.id ?? '', element)
    }
    const endsAt = ({ link: { from, to } }: SceneWire) =>
      [from, to].filter(({ nodeId }) => places.has(nodeId)).length
    const all = [...now.wires.values()]
    wires = all.filter(wire => endsAt(wire) === 1)
    groups = now.groups.filter(({ group }) => group.memberIds.some(id => places.has(id)))
    putBack()
    const inner = all.filter(wire => endsAt(wire) === 2).map(({ link }) => link.id)
    moved = [...places.keys(), ...inner].flatMap(id => elements.get(id) ?? [])
    if (moved.length >= many) for (const element of moved) element.setAttribute(mark, '')
  }

  return {
    draw(places) {
      const now = scene.getState()
      if (now !== seen) collect(now, places)
      for (const [id, { x, y }] of places) {
        const before = now.boxes.get(id)
        if (!before) continue
        shift(`${x - before.x}px ${y - before.y}px`)
        break
      }
      for (const { link } of wires) {
        const drawn = sceneWire(now, id => places.get(id) ?? now.boxes.get(id), link)
        if (drawn) drawWire(elements.get(link.id), drawn.path)
      }
      const boxes = groups.length > 0 ? new Map([...now.boxes, ...places]) : now.boxes
      for (const { group } of groups) {
        const frame = groupFrame(group, boxes)
        if (frame) drawFrame(elements.get(group.id), frame)
      }
    },

    restore() {
      const now = scene.getState()
      putBack()
      seen = undefined
      for (const { link } of wires) {
        const wire = now.wires.get(link.id)
        if (wire) drawWire(elements.get(link.id), wire.path)
      }
      for (const { group, frame } of now.groups) drawFrame(elements.get(group.id), frame)
    },
  }
}
