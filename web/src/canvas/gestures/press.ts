import { indexOf } from '../../model/flow/graph-index'
import { effectiveSelection, itemOf } from '../../model/flow/selection'
import { shownAssets } from '../../model/flow/values'
import { holds } from '../../model/geometry/box'
import type { Corner } from '../../model/geometry/gestures'
import { boxOnScreen, toGraph } from '../../model/geometry/view'
import type { Id } from '../../model/types'
import { pick } from '../commands/selection'
import type { Editor } from '../editor'
import { cutGesture } from './cut'
import { liftGesture } from './lift'
import { marqueeGesture } from './marquee'
import { moveGesture } from './move'
import { panGesture } from './pan'
import { resizeGesture } from './resize'
import { portOf, wireGesture } from './wire'

/** What keeps a press for itself instead of moving the card it stands on. */
const controls =
  'button, input, textarea, select, a, audio, label, [role="slider"], [role="combobox"], [contenteditable="true"], [data-control]'

const videoControls = 48

export function isOnControl(target: Element, press: { clientY: number }): boolean {
  if (target instanceof HTMLVideoElement && target.controls) {
    return press.clientY > target.getBoundingClientRect().bottom - videoControls
  }
  return target.closest(controls) !== null
}

/** Decides what a press on the stage begins. True for a cut, which keeps the context menu away. */
export function pressStage(editor: Editor, press: PointerEvent, isSpaceHeld: boolean): boolean {
  const { gestures, viewport } = editor
  const target = press.target as Element
  const isEmpty = target === viewport.stage
  const mayEdit = editor.isEditable()
  viewport.interrupt()
  // Words marked in a panel would be copied in place of the cards.
  if (!isOnControl(target, press)) window.getSelection()?.removeAllRanges()

  const isPrimary = press.button === 0
  const isOnlyToLookAt = isEmpty && !mayEdit
  if (press.button === 1 || (isPrimary && (isSpaceHeld || isOnlyToLookAt))) {
    if (isOnlyToLookAt) editor.select([])
    gestures.start(press, panGesture(editor, press))
  } else if (press.button === 2) {
    const mayCut = mayEdit && press.pointerType === 'mouse' && !isOnControl(target, press)
    if (mayCut) gestures.start(press, cutGesture(editor, press))
    return mayCut
  } else if (isPrimary) {
    pressPrimary(editor, press, target, mayEdit)
  }
  return false
}

function pressPrimary(editor: Editor, press: PointerEvent, target: Element, mayEdit: boolean) {
  const { gestures, viewport } = editor
  const port = target.closest<HTMLElement>('[data-port]')
  if (port) {
    const isOutput = port.dataset.direction === 'output'
    if (mayEdit && isOutput) gestures.start(press, wireGesture(editor, portOf(port)))
    return
  }
  const corner = target.closest<HTMLElement>('[data-corner]')
  const item = target.closest<HTMLElement>('[data-id]')
  const id = item?.dataset.id ?? ''
  if (corner && item) {
    const gesture = resizeGesture(editor, press, id, corner.dataset.corner as Corner)
    if (gesture) gestures.start(press, gesture)
  } else if (item instanceof SVGElement) {
    const group = press.altKey || !mayEdit ? undefined : groupAt(editor, press)
    // Pulled it moves the group, clicked it is meant itself: Delete would take the whole group.
    if (group) pressItem(editor, press, group, target, () => editor.selectLink(id))
    else editor.selectLink(id)
  } else if (item) {
    pressItem(editor, press, id, target)
  } else if (target === viewport.stage) {
    gestures.start(press, marqueeGesture(editor, press))
  }
}

/** The group whose frame lies below the pointer, the topmost one when there are several. */
function groupAt({ scene, viewport }: Editor, press: PointerEvent): Id | undefined {
  const point = toGraph(viewport.pointOf(press), viewport.shown)
  return scene.getState().groups.findLast(({ frame }) => holds(frame, point))?.group.id
}

/** A press on a card, a note or the frame of a group. */
function pressItem(
  editor: Editor,
  press: PointerEvent,
  pressedId: Id,
  target: Element,
  onClick?: () => void,
): void {
  const { session, state, gestures } = editor
  const { graph } = session.state.getState()
  const { selection } = state.getState()
  const item = itemOf(graph, pressedId)
  const isMember = item !== pressedId && !target.matches('[data-frame]')
  const wasSelected = selection.has(pressedId)
  const lifted = target.closest<HTMLElement>('[data-lift]')
  // Whoever works on an open stack means it, also when another card is selected by now.
  if (lifted && !press.shiftKey) editor.select([pressedId])
  else pick(editor, isMember ? pressedId : item, press.shiftKey)
  if (press.shiftKey) return
  if (!editor.isEditable() || isOnControl(target, press)) return

  // A member that is taken hold of itself leaves the others where they are.
  const { selection: now } = state.getState()
  const isHeld = isMember && !now.has(pressedId)
  const moved = isHeld ? new Set([pressedId]) : effectiveSelection(graph, now)
  if (lifted) {
    gestures.start(press, liftGesture(editor, press, pressedId, lifted))
    return
  }
  const isPicture = wasSelected && selection.size === 1 && target.closest('[data-picture]') !== null
  const spreads = isPicture || target.closest('[data-spreads]') !== null
  const click = () => {
    if (onClick) return onClick()
    // Pulled it moves all that are selected, clicked it is meant alone: Delete would take them all.
    editor.select([now.has(pressedId) ? pressedId : item])
    if (spreads) spreadStack(editor, pressedId)
  }
  gestures.start(press, moveGesture(editor, press, moved, click))
}

/** Lays the pictures of a stack side by side, to where the stage has more room. */
function spreadStack({ session, scene, viewport, open }: Editor, nodeId: Id): void {
  const { graph } = session.state.getState()
  const node = indexOf(graph).nodes.get(nodeId)
  const box = scene.getState().boxes.get(nodeId)
  if (!node || !box || shownAssets(graph, node).length < 2) return
  const shown = boxOnScreen(box, viewport.shown)
  const isRightWider = viewport.size.width - shown.x - shown.width >= shown.x
  open({ what: 'stack', id: nodeId, direction: isRightWider ? 1 : -1 })
}
