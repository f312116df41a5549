import type { Editor } from '../editor'

/** Keys of the stage. Returns what ends them. */
export function listenToKeys(_editor: Editor, _held: { isSpaceHeld: boolean }): () => void {
  return () => {}
}
