import { showPicture } from '../canvas/commands/cards'
import { copySelection, pasteCopied } from '../canvas/commands/clipboard'
import { takeBackPoint } from '../canvas/commands/cutout'
import { closeExpansion } from '../canvas/commands/expand'
import { importFiles } from '../canvas/commands/import'
import {
  align,
  deleteSelection,
  groupSelection,
  renameSelectedGroup,
  ungroupSelection,
} from '../canvas/commands/selection'
import type { Editor } from '../canvas/editor'
import { showFocused } from '../canvas/view-commands'
import { indexOf } from '../model/flow/graph-index'
import { activeIndexIn, shownAssets } from '../model/flow/values'
import type { Side } from '../model/geometry/align'
import { giveBackKeys } from '../ui/give-back-keys'
import { isComposing, takesKeys } from '../ui/keys'

export interface HeldKeys {
  isSpaceHeld: boolean
  /** What Tab led to last, and what was selected then. */
  reached?: { element: Element | null; selection: ReadonlySet<string> }
}

/** Whether the stage has the keys again after a press on this control. What keeps them says so by `data-keys`. */
const givesKeysBack = (control: Element) =>
  control.closest<HTMLElement>('[data-keys]')?.dataset.keys !== 'own'

/** Whether somebody who was writing in this field writes on after a press on this control, which says `data-writes-on`. */
function isAside(control: Element, field: Element): boolean {
  // The format of a note stands below it.
  if (control.matches('.selection-bar *')) return field.matches('.note *')
  const place = control.closest<HTMLElement>('[data-writes-on]')
  const where = place?.dataset.writesOn
  return where === 'everywhere' || (where === 'here' && place?.contains(field) === true)
}

const sides: Readonly<Record<string, Side>> = {
  ArrowLeft: 'left',
  ArrowRight: 'right',
  ArrowUp: 'top',
  ArrowDown: 'bottom',
}

/** Ends what the user is in the middle of; the first thing that there is. */
function leave(editor: Editor): void {
  const { gestures, state, select, close } = editor
  if (gestures.cancel()) return
  const { open } = state.getState()
  if (open?.what === 'expand') closeExpansion(editor, open.id, open.viewBefore)
  else if (open) close()
  else select([])
}

/** Shows the next or previous picture of the one selected card, when it has more than two. */
function stepPicture(editor: Editor, step: number): boolean {
  const { graph } = editor.session.state.getState()
  const { selection } = editor.state.getState()
  const [id] = selection
  const node = indexOf(graph).nodes.get(id)
  const shown = node?.kind === 'image-display' ? shownAssets(graph, node) : []
  if (!node || selection.size !== 1 || shown.length <= 2) return false
  const activeIndex = (activeIndexIn(node, shown) + step + shown.length) % shown.length
  showPicture(editor, id, activeIndex)
  return true
}

function arrow(editor: Editor, key: string): boolean {
  const side = sides[key]
  if (!side) return false
  if (editor.state.getState().selection.size >= 2) {
    align(editor, side)
    return true
  }
  if (key === 'ArrowLeft') return stepPicture(editor, -1)
  return key === 'ArrowRight' && stepPicture(editor, 1)
}

/** While points are set on a picture, the one in hand goes, and never a picture on which a frame is set. */
function deleteCurrent(editor: Editor): void {
  const { open, selection } = editor.state.getState()
  const isFramed = (open?.what === 'expand' || open?.what === 'crop') && selection.has(open.id)
  if (takeBackPoint(editor) || isFramed) return
  if (open?.what !== 'points') deleteSelection(editor)
  else if (open.current) open.remove(open.current)
}

/** While places are set on a picture, Tab leads from there to the words for them. */
function writeAtPoint({ state }: Editor, { target }: KeyboardEvent): boolean {
  const isElsewhere = target instanceof Element && target.closest('button:not([data-point]), a')
  if (state.getState().open?.what !== 'points' || isElsewhere) return false
  const field = document.querySelector<HTMLElement>('[data-point-words]')
  field?.focus()
  return field !== null
}

/** Everything that changes the canvas. False for a key that means nothing here. */
function editByKey(editor: Editor, event: KeyboardEvent): boolean {
  const key = event.key.toLowerCase()
  if (event.ctrlKey || event.metaKey) {
    if (event.altKey) return false
    if (key === 'z' && !event.shiftKey && takeBackPoint(editor)) return true
    if (key === 'z') event.shiftKey ? editor.session.redo() : editor.session.undo()
    else if (key === 'y') editor.session.redo()
    else if (key === 'g') event.shiftKey ? ungroupSelection(editor) : groupSelection(editor)
    else return false
    return true
  }
  if (event.altKey || event.shiftKey) return false
  if (event.key === 'Delete' || event.key === 'Backspace') {
    if (!event.repeat) deleteCurrent(editor)
  } else if (event.key === 'F2') renameSelectedGroup(editor)
  else if (event.key === 'Tab') return writeAtPoint(editor, event)
  else return arrow(editor, event.key)
  return true
}

/** Whether keys mean the canvas: no field has them, and no dialog stands before it. */
function isForCanvas(event: Event): boolean {
  const target = event.target instanceof Element ? event.target : null
  const isBehindDialog = document.querySelector('[aria-modal="true"]') !== null
  return !isBehindDialog && (target === document.body || target?.closest('.ai-editor') != null)
}

/** Whether a field or a list is in use. A slider wants only the keys that move it. */
const takesWords = (target: EventTarget | null) =>
  takesKeys(target) && !(target instanceof Element && target.matches('[type="range"]'))

/** A list has no use for Ctrl+Z either: the browser would take back words in the field that was written in last. */
function isTaken({ target, key, ctrlKey, metaKey }: KeyboardEvent): boolean {
  if (ctrlKey || metaKey) return takesWords(target) && !(target as Element).matches('button')
  return key === ' ' ? takesWords(target) : takesKeys(target)
}

/** Selects what Tab has led to, when nothing was selected since and no more than one thing is. */
function pickReached(editor: Editor, { reached }: HeldKeys): void {
  const { selection } = editor.state.getState()
  const focused = document.activeElement
  const isMeant = reached?.element === focused && reached?.selection === selection
  if (!isMeant || selection.size > 1 || !focused?.matches('.card, .note')) return
  const { id = '' } = (focused as HTMLElement).dataset
  // The one with the focus, and not all of its group.
  editor.select([id])
}

/** Keys and clipboard of the stage, until the returned function is called. */
export function listenToKeys(editor: Editor, held: HeldKeys): () => void {
  const { viewport, preview } = editor
  if (preview) return () => {}
  const ended = new AbortController()
  const listen = <Name extends keyof WindowEventMap>(
    name: Name,
    listener: (event: WindowEventMap[Name]) => void,
  ) => window.addEventListener(name, listener, { signal: ended.signal })
  const holdSpace = (isSpaceHeld: boolean) => {
    held.isSpaceHeld = isSpaceHeld
    viewport.stage?.toggleAttribute('data-pans', isSpaceHeld)
  }

  // Before all others, as fields may keep their keys to themselves.
  const first = { capture: true, signal: ended.signal }
  let hasLeftField = false
  const noteKey = ({ key, target }: KeyboardEvent) => {
    if (key !== 'Backspace') hasLeftField = key === 'Tab' && takesWords(target)
  }
  const notePress = () => {
    hasLeftField = false
  }
  window.addEventListener('keydown', noteKey, first)
  window.addEventListener('pointerdown', notePress, first)

  listen('keydown', event => {
    if (event.defaultPrevented || isComposing(event) || !isForCanvas(event)) return
    if (event.key === 'Escape') return leave(editor)
    if (event.key === 'Tab') {
      const reach = () => {
        const { selection } = editor.state.getState()
        held.reached = { element: document.activeElement, selection }
      }
      // Delete may be pressed before the next frame, and would take the selected group.
      window.addEventListener('focusin', reach, { once: true })
      requestAnimationFrame(() => {
        window.removeEventListener('focusin', reach)
        showFocused(editor)
        reach()
      })
    }
    if (isTaken(event)) return
    // The browser would mark the words of every bar, and copy them in place of the cards.
    if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a') event.preventDefault()
    if (event.key === ' ') {
      // On a button the key presses it, but not while the mouse holds that button: then the hand was too late to move the view.
      const button = event.target instanceof Element && event.target.closest('button, a')
      const isHeldByMouse = button && !event.repeat && button.matches(':active')
      if (button && !isHeldByMouse && !held.isSpaceHeld) return
      holdSpace(true)
      event.preventDefault()
    } else if (editor.isEditable() && !editor.gestures.isRunning) {
      // Who has just left a field by Tab takes back a letter, and not the whole card.
      if (event.key === 'Backspace' && hasLeftField) return
      if (event.key === 'Delete' || event.key === 'Backspace') pickReached(editor, held)
      if (editByKey(editor, event)) event.preventDefault()
    }
  })
  // First of all: what has the focus by now may keep its keys to itself, or be pressed by this one.
  const letGo = (event: KeyboardEvent) => {
    if (event.key !== ' ' || !held.isSpaceHeld) return
    holdSpace(false)
    event.preventDefault()
  }
  window.addEventListener('keyup', letGo, first)
  listen('blur', () => holdSpace(false))
  const stopGiving =
    viewport.stage &&
    giveBackKeys(
      viewport.stage,
      control => {
        // A note ends when the focus leaves it and its format.
        const isWriting = editor.state.getState().open?.what === 'note'
        return !isWriting && givesKeysBack(control)
      },
      isAside,
    )

  listen('copy', event => {
    const hasText = !window.getSelection()?.isCollapsed
    if (!event.clipboardData || hasText || takesWords(event.target) || !isForCanvas(event)) return
    if (copySelection(editor, event.clipboardData)) event.preventDefault()
  })
  listen('paste', event => {
    if (!event.clipboardData || !isForCanvas(event)) return
    if (!editor.isEditable() || event.defaultPrevented) return
    const files = [...event.clipboardData.files]
    // A field takes words; a screenshot has none.
    const hasWords = event.clipboardData.getData('text/plain') !== ''
    if (takesWords(event.target) && (hasWords || files.length === 0)) return
    if (pasteCopied(editor, event.clipboardData)) event.preventDefault()
    else if (files.length > 0) {
      event.preventDefault()
      importFiles(editor, files)
    }
  })
  return () => {
    ended.abort()
    stopGiving?.()
  }
}
