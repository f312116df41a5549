import { useReducer, useRef } from 'react'
import { useAutosave } from './use-autosave'

/** Typing pauses that long now and then; closing the window must not cost more than the last words. */
const restTime = 800

export interface Draft {
  text: string
  setText(text: string): void
  /** Stores what was typed. Call it when the field is left. */
  leave(): void
  /** Brings back what stood there when the typing began, as a step of its own: undo gives back what was typed. */
  discard(): void
}

/**
 * Text while it is being typed. `store` gets it when it rests, when the field is left, when the component goes, and
 * before the page is asked whether anything is unsaved. `typing` marks one visit of the field, so that one undo takes back
 * all of it. A name has `rests: false`: half of it is never stored.
 */
export function useDraft(
  stored: string,
  store: (text: string, typing: symbol) => void,
  { rests = true } = {},
): Draft {
  const [, render] = useReducer((count: number) => count + 1, 0)
  // Not a state: what was stored or discarded must not come back when the component goes in the same moment.
  const typed = useRef<string | null>(null)
  /** What stood there before this visit; null while nothing is stored since. */
  const before = useRef<{ text: string; typing: symbol } | null>(null)

  const type = (text: string | null) => {
    typed.current = text
    render()
  }
  const flush = () => {
    const text = typed.current
    if (text === null) return
    type(null)
    if (text === stored) return
    before.current ??= { text: stored, typing: Symbol() }
    store(text, before.current.typing)
  }
  const text = typed.current
  useAutosave(text, flush, rests ? restTime : undefined)

  return {
    text: text ?? stored,
    setText: type,
    leave() {
      flush()
      before.current = null
    },
    discard() {
      const latest = typed.current ?? stored
      if (rests) flush()
      const old = before.current
      before.current = null
      type(null)
      if (old && old.text !== latest) store(old.text, Symbol())
    },
  }
}
