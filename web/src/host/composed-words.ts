/** How soon after the end of a composition the press is told that ended it. */
const pressDelay = 100

type TextField = HTMLInputElement | HTMLTextAreaElement

const isTextField = (target: EventTarget | null): target is TextField =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement

/**
 * WebKit drops a word that is still being composed when the mouse is pressed somewhere else, and tells of the press only
 * afterwards. The word goes back into its field before anybody hears of the press, or a prompt would be ordered without
 * it. A word that the user discards by key stays away.
 */
export function keepComposedWords(): void {
  let word = ''
  let dropped: { field: TextField; word: string; at: number } | undefined
  const listen = <Name extends keyof WindowEventMap>(
    name: Name,
    listener: (event: WindowEventMap[Name]) => void,
  ) => window.addEventListener(name, listener, true)

  listen('compositionupdate', ({ data }) => {
    word = data
  })
  listen('compositionend', ({ data, target }) => {
    // WebKit tells of the end twice, and of no word the second time.
    if (word === '') return
    const isDropped = data === '' && isTextField(target)
    dropped = isDropped ? { field: target, word, at: performance.now() } : undefined
    word = ''
  })
  listen('pointerdown', () => {
    if (dropped && performance.now() - dropped.at < pressDelay) {
      const { field } = dropped
      const { selectionStart, selectionEnd, value } = field
      const [start, end] = [selectionStart ?? value.length, selectionEnd ?? value.length]
      field.setRangeText(dropped.word, start, end, 'end')
      field.dispatchEvent(new InputEvent('input', { bubbles: true }))
    }
    dropped = undefined
  })
}
