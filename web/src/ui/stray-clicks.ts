const controls =
  'button, a, input, textarea, summary, [role="option"], [role^="menuitem"], [role="slider"]'

/** A label stands for its control. */
function controlAt(target: EventTarget | null): Element | null {
  if (!(target instanceof Element)) return null
  return target.closest('label')?.control ?? target.closest(controls)
}

/** So soon after the first click, and so near, in milliseconds and pixels, a press is the second one of a double click. */
const [soon, near] = [500, 5]
/** Milliseconds from one press to the next. Whoever takes longer has seen what lies there by now. */
const seen = 220

/**
 * Keeps the second click of a double click from whatever came to lie there with the first: what stood behind a list that has
 * closed, the answer to a question that has opened, a picture on which it would paint. That may be paid, or lost for good.
 * What takes an entry of a row away says `data-removes`: the next one moves up, and may go as soon as it is seen.
 */
export function ignoreStrayClicks(): void {
  /** What the first click was on. Weak, or it would hold a page that was left. */
  let control: WeakRef<Element> | undefined
  let [time, x, y] = [0, 0, 0]
  let [lastPress, isSeen, removes] = [0, false, false]
  const listen = (event: MouseEvent) => {
    const now = controlAt(event.target)
    if (event.type === 'pointerdown') {
      isSeen = event.timeStamp - lastPress > seen
      lastPress = event.timeStamp
    }
    if (event.detail === 1) {
      control = now ? new WeakRef(now) : undefined
      removes = now?.matches('[data-removes]') === true
      ;({ timeStamp: time, x, y } = event)
      return
    }
    // A control that has gone since is none of those that are there, and not nothing either.
    const before = control ? control.deref() : null
    // Not every engine counts presses as it counts clicks, and what is no control may begin something when it is pressed.
    const isNear = event.timeStamp - time < soon && Math.hypot(event.x - x, event.y - y) < near
    const isSecond =
      event.detail > 1 || (event.type === 'pointerdown' && before !== null && !now && isNear)
    // What opens something would shut it again. In a field the second click selects a word.
    const isMeant = now === before && !now?.matches('button[aria-expanded], summary')
    const isNext = removes && isSeen && now?.matches('[data-removes]')
    if (!isSecond || isMeant || isNext) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of ['pointerdown', 'mousedown', 'click', 'dblclick'] as const) {
    window.addEventListener(type, listen, { capture: true })
  }
}
