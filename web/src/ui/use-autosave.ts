import { useEffect, useLayoutEffect, useRef } from 'react'

/**
 * Stores a change in time: when it has rested for `restTime`, if given, when the component goes, and before the page is
 * asked whether anything is unsaved. `change` is null while there is nothing to store; `store` may be called then, too.
 */
export function useAutosave(change: unknown, store: () => void, restTime?: number): void {
  const latest = useRef(store)
  latest.current = store
  useEffect(() => {
    if (change === null) return
    const keep = () => latest.current()
    const timer = restTime === undefined ? undefined : setTimeout(keep, restTime)
    // First of all listeners, because the others tell whether anything is unsaved.
    window.addEventListener('beforeunload', keep, true)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('beforeunload', keep, true)
    }
  }, [change, restTime])
  useLayoutEffect(() => () => latest.current(), [])
}
