import type { CanvasState } from './types'

/** JSON text that does not depend on the order of keys: the server answers them sorted. */
export function sortedText(value: unknown): string {
  return JSON.stringify(value, (_, part) =>
    part && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  )
}

/** `savedText` is the sorted text of the state that the server confirmed last. */
export function hasUnsavedChanges(
  state: CanvasState,
  savedText: string,
  pendingSaves: number,
  forced = false,
): boolean {
  return forced || pendingSaves > 0 || sortedText(state) !== savedText
}
