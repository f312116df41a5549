import { boundsOf, overlap, type Size } from '../model/geometry/box'
import {
  boxOnScreen,
  fitAll,
  fitBox,
  fitReadable,
  panTo,
  revealCard,
  zoomAt,
} from '../model/geometry/view'
import { hasPicture } from '../model/nodes/kinds'
import type { Id } from '../model/types'
import type { Editor } from './editor'

/** The stage as far as the opened assistant leaves it free. */
export function freeStage({ viewport, state }: Editor): Size {
  const { width, height } = viewport.size
  const { panel } = state.getState()
  return { width: width - (panel?.widened ? panel.width : 0), height }
}

/** Brings everything into sight. */
export function showAll(editor: Editor, { jump = false } = {}): void {
  const { viewport, items, scene, preview, state } = editor
  const bounds = boundsOf(items())
  if (!bounds || viewport.size.width === 0) return
  const isPictorial = scene.getState().graph.nodes.some(({ kind }) => hasPicture(kind))
  // Nothing lies over the stage of a preview.
  const view = fitAll(bounds, viewport.size, isPictorial && !preview, state.getState().panel)
  if (view) jump ? viewport.change(view) : viewport.move(view)
}

/** Brings whatever the view touches clear of the bars, for a canvas that nobody has moved yet. */
export function showStart({ viewport, items, state }: Editor): void {
  const { target, size } = viewport
  const stage = { x: 0, y: 0, ...size }
  const bounds = boundsOf(items().filter(item => overlap(boxOnScreen(item, target), stage)))
  const view = bounds && fitReadable(bounds, size, target.scale, state.getState().panel)
  if (view) viewport.change(view)
}

/** How long a picture that has come in takes at most until it has its own shape, in milliseconds. */
const shapeTime = 1000

/**
 * Brings cards into sight. What was `justMade` may still change its shape: the view follows, unless somebody moves it or presses
 * something.
 */
export function focusNodes(
  { viewport, scene, state }: Editor,
  ids: Iterable<Id>,
  { justMade = false } = {},
): void {
  const cards = [...ids]
  const measure = () => boundsOf(cards.flatMap(id => scene.getState().boxes.get(id) ?? []))
  let bounds = measure()
  const show = () => {
    const view = bounds && fitBox(bounds, viewport.size, 1, state.getState().panel)
    if (view) viewport.move(view)
    return viewport.target
  }
  let aim = show()
  if (!justMade) return
  const stop = scene.subscribe(() => {
    const now = measure()
    const isSame = now?.width === bounds?.width && now?.height === bounds?.height
    if (isSame || viewport.target !== aim) return
    bounds = now
    aim = show()
  })
  // Nothing moves away under the hand of somebody who goes on.
  window.addEventListener('pointerdown', stop, { capture: true, once: true })
  setTimeout(stop, shapeTime)
}

/** Below a selected card: what can be done with it. */
const actionsHeight = 42

/**
 * Moves the view only when the card cannot be seen or read as it is. One that was just added, or that `grows` now, is
 * measured first. The card `beside` it, with which the user works on, stays in sight.
 */
export function revealNode(
  { viewport, scene, state, measures }: Editor,
  id: Id,
  { grows = false, beside }: { grows?: boolean; beside?: Id } = {},
): void {
  const whole = (card: Id) => {
    const box = scene.getState().boxes.get(card)
    return box && { ...box, height: box.height + actionsHeight }
  }
  const reveal = () => {
    const [box, other] = [whole(id), beside && whole(beside)]
    if (!box) return
    const { target, size } = viewport
    const { panel } = state.getState()
    const view = other
      ? panTo(other, panTo(box, target, size, panel), size, panel)
      : revealCard(box, target, size, panel)
    if (view) viewport.move(view)
  }
  const before = measures.state.getState().sizes.get(id)
  if (before && !grows) {
    reveal()
    return
  }
  const stop = measures.state.subscribe(({ sizes }) => {
    if (sizes.get(id) === before) return
    stop()
    reveal()
  })
}

/** Follows the focus. The browser alone never scrolls to the left or up, nor clear of the bars. */
export function showFocused({ viewport, state }: Editor): void {
  const { layer, shown, size } = viewport
  const focused = document.activeElement
  if (!layer || !focused || focused === layer || !layer.contains(focused)) return
  // Both as they are drawn: the view may be ahead of them.
  const origin = layer.getBoundingClientRect()
  const { left, top, width, height } = focused.getBoundingClientRect()
  const box = {
    x: (left - origin.left) / shown.scale,
    y: (top - origin.top) / shown.scale,
    width: width / shown.scale,
    height: height / shown.scale,
  }
  const view = panTo(box, shown, size, state.getState().panel)
  if (view.x !== shown.x || view.y !== shown.y) viewport.change(view)
}

/** Zooms around the middle of the stage, on from where a running animation leads. */
export function zoomBy(editor: Editor, factor: number): void {
  const { viewport } = editor
  const { width, height } = freeStage(editor)
  viewport.move(zoomAt(viewport.target, { x: width / 2, y: height / 2 }, factor))
}

export function resetZoom(editor: Editor): void {
  zoomBy(editor, 1 / editor.viewport.target.scale)
}
