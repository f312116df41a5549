import { keptSelection } from '../../model/flow/selection'
import { boxBetween } from '../../model/geometry/box'
import { itemsInMarquee } from '../../model/geometry/gestures'
import { toGraph, toScreen } from '../../model/geometry/view'
import type { Point } from '../../model/types'
import type { Editor } from '../editor'
import type { Gesture } from './gesture'

/** Picks what a rectangle encloses; drawn upwards, what it touches. With Shift it adds to the selection. */
export function marqueeGesture(editor: Editor, press: PointerEvent): Gesture {
  const { state, scene, viewport } = editor
  const before = state.getState().selection
  const kept = press.shiftKey ? [...before] : []
  const start = toGraph(viewport.pointOf(press), viewport.shown)
  const items = editor.items()
  const frame = document.createElement('div')
  frame.className = 'marquee'
  editor.select(kept)

  const pick = (at: Point) => {
    const reached = itemsInMarquee(items, start, toGraph(at, viewport.shown))
    const picked = keptSelection(scene.getState().graph, new Set([...kept, ...reached]))
    const { selection } = state.getState()
    const isSame = picked.size === selection.size && [...picked].every(id => selection.has(id))
    if (!isSame) editor.select(picked)
  }
  return {
    name: 'marquee',
    threshold: 1,
    begin() {
      viewport.stage?.append(frame)
    },
    draw(at) {
      const from = toScreen(start, viewport.shown)
      const box = boxBetween(from, at)
      frame.classList.toggle('is-crossing', at.y < from.y)
      frame.style.translate = `${box.x}px ${box.y}px`
      frame.style.width = `${box.width}px`
      frame.style.height = `${box.height}px`
      pick(at)
    },
    end(at) {
      pick(at)
      frame.remove()
    },
    cancel() {
      editor.select(before)
      frame.remove()
    },
  }
}
