interface KeyLike {
  key: string
  keyCode?: number
  shiftKey?: boolean
  ctrlKey?: boolean
  metaKey?: boolean
  altKey?: boolean
  isComposing?: boolean
  nativeEvent?: { isComposing: boolean }
}

/** True while Chinese text is being composed; such keys belong to the input method alone. */
export function isComposing(event: KeyLike): boolean {
  return Boolean(event.isComposing || event.nativeEvent?.isComposing || event.keyCode === 229)
}

/** Enter alone sends what was written; with any other key it does something else. */
export function isSendKey(event: KeyLike): boolean {
  const isHeld = event.shiftKey || event.ctrlKey || event.metaKey || event.altKey
  return event.key === 'Enter' && !isHeld && !isComposing(event)
}

/** Fields in which Enter begins a new line, unless somebody else takes it. */
const longFields = 'textarea, [contenteditable=""], [contenteditable="true"]'

/**
 * Lets a held Enter do once what it does: it would go on pressing the button, and whatever takes its place, or send the
 * message once more. That may be paid. Only new lines come as long as it is held.
 */
export function ignoreHeldEnter(): void {
  let writes = false
  const ended = followComposedWords()
  const listen = (event: KeyboardEvent) => {
    const isInField = event.target instanceof Element && event.target.closest(longFields) !== null
    const isHeld = event.repeat || ended.byHeldKey
    if (!isHeld) {
      writes = false
      // Whoever takes the key has said so by then.
      if (event.key === 'Enter' && isInField && !isComposing(event)) {
        setTimeout(() => {
          writes = !event.defaultPrevented
        })
      }
    } else if (event.key === 'Enter' && !(isInField && writes)) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
  window.addEventListener('keydown', listen, { capture: true })
}

/** Within that many milliseconds after a key a composed word ends by it, and not by the mouse. */
const endsWord = 300
/** No key is repeated sooner. Fast fingers press the next one before they have let go of the first. */
const soonestRepeat = 150

/**
 * Tells whether the key that has ended a composed word is still held. WebKit has not seen its press, which the input method
 * took, and takes the first repeat for one.
 */
function followComposedWords(): { byHeldKey: boolean } {
  const ended = { byHeldKey: false }
  let lastKey = 0
  const listen = ({ type, timeStamp }: Event) => {
    const sinceKey = timeStamp - lastKey
    if (type !== 'keydown') ended.byHeldKey = type === 'compositionend' && sinceKey < endsWord
    else {
      if (sinceKey < soonestRepeat) ended.byHeldKey = false
      lastKey = timeStamp
    }
  }
  for (const type of ['keydown', 'compositionend', 'keyup']) {
    window.addEventListener(type, listen, { capture: true })
  }
  return ended
}

/**
 * Keeps Ctrl+Z of what holds no words from the field in which somebody wrote last. The browser would take back words there,
 * also behind a question, and lead there: the next Enter would send the rest.
 */
export function holdUndo(event: KeyboardEvent): void {
  const isUndo = (event.ctrlKey || event.metaKey) && /^[yz]$/i.test(event.key)
  const isInField = event.target instanceof Element && event.target.matches(':read-write')
  if (isUndo && !isInField) event.preventDefault()
}

/** True when the element takes letters and arrow keys itself, so that shortcuts must leave them alone. */
export function takesKeys(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false
  return (
    target.closest(
      'input, textarea, select, [contenteditable=""], [contenteditable="true"], [role="slider"], [role="combobox"], [role="listbox"], [role="menu"]',
    ) !== null
  )
}

/**
 * Where an arrow, Home or End key leads in a list of `count` entries, wrapping; null for every other key.
 * `index` is -1 when no entry is current.
 */
export function moveByKey(
  key: string,
  index: number,
  count: number,
  [previous, next] = ['ArrowUp', 'ArrowDown'],
): number | null {
  if (count === 0) return null
  if (key === 'Home') return 0
  if (key === 'End') return count - 1
  if (key === next) return (index + 1) % count
  if (key === previous) return index <= 0 ? count - 1 : index - 1
  return null
}
