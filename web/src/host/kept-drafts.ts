/** What the browser had no room for; it lasts as long as the page. */
const unstored = new Map<string, string>()

/** A draft that was kept under this key; null when there is none. */
export function readDraft(key: string): string | null {
  try {
    return unstored.get(key) ?? localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Keeps work in progress that is no part of a canvas yet; an empty text forgets it. */
export function keepDraft(key: string, text: string): void {
  unstored.delete(key)
  try {
    if (text) localStorage.setItem(key, text)
    else localStorage.removeItem(key)
  } catch {
    // Read before whatever older draft the storage still holds.
    unstored.set(key, text)
  }
}

/** Forgets the drafts of a canvas, whose id stands in their keys. Else they would fill the browser's storage in the end. */
export function forgetDrafts(canvasId: string): void {
  try {
    const keys = Object.keys(localStorage).filter(key => key.includes(canvasId))
    for (const key of keys) localStorage.removeItem(key)
  } catch {
    // A browser without storage has kept none.
  }
}
