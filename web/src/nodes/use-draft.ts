import { useEffect, useRef, useState } from 'react'

/** Typing pauses that long now and then; closing the window must not cost more than the last words. */
const restTime = 800

/**
 * Text while it is being typed. `store` gets it when it rests, when the field is left and when the card goes away;
 * `isFirst` says that nothing was stored since the field was entered, so that one undo takes back all of it.
 */
export function useDraft(stored: string, store: (text: string, isFirst: boolean) => void) {
  const [draft, setDraft] = useState<string | null>(null)
  const isFirst = useRef(true)
  const flush = () => {
    if (draft === null) return
    setDraft(null)
    if (draft !== stored) store(draft, isFirst.current)
    isFirst.current = false
  }
  const latest = useRef(flush)
  latest.current = flush
  useEffect(() => {
    if (draft === null) return
    const timer = setTimeout(() => latest.current(), restTime)
    return () => clearTimeout(timer)
  }, [draft])
  useEffect(() => () => latest.current(), [])

  return {
    text: draft ?? stored,
    setText: setDraft,
    leave() {
      flush()
      isFirst.current = true
    },
  }
}
