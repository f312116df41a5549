/** The steps of one editor, with undo and redo. */
export interface History<T> {
  past: T[]
  present: T
  /** Nearest first. */
  future: T[]
}

export const newHistory = <T>(present: T): History<T> => ({ past: [], present, future: [] })

/** Keeps the last `depth` states before this one. */
export function pushState<T>({ past, present }: History<T>, state: T, depth = 100): History<T> {
  return { past: [...past, present].slice(-depth), present: state, future: [] }
}

export function undoState<T>(history: History<T>): History<T> {
  const { past, present, future } = history
  if (past.length === 0) return history
  return { past: past.slice(0, -1), present: past[past.length - 1], future: [present, ...future] }
}

export function redoState<T>(history: History<T>): History<T> {
  const { past, present, future } = history
  if (future.length === 0) return history
  return { past: [...past, present], present: future[0], future: future.slice(1) }
}
