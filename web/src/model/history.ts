/** The steps of one editor, with undo and redo. */
export interface History<T> {
  past: T[]
  present: T
  /** Nearest first. */
  future: T[]
}

const maxSteps = 100

export const newHistory = <T>(present: T): History<T> => ({ past: [], present, future: [] })

/** A state equal to the present one is no step. */
export function pushState<T>(history: History<T>, state: T): History<T> {
  if (JSON.stringify(state) === JSON.stringify(history.present)) return history
  return { past: [...history.past, history.present].slice(-maxSteps), present: state, future: [] }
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
