const controls = 'button, a, input:is([type="range"], [type="checkbox"])'

/** What has opened, or plays, keeps the keys until it closes. */
const open = '[popover]:not([inert]), [aria-haspopup][aria-expanded="true"], [data-keeps-keys]'

/**
 * After a press with the pointer on a button or a slider the keys belong to `ground` again, where Space moves the view: it
 * would press the button once more, and that may be paid. Only Tab goes on from what was pressed. Whoever works with the
 * keyboard keeps the focus where it is, and so does what plays, which says `data-keeps-keys`: there the next space means a
 * pause. `isAside` tells of controls that somebody presses in the middle of writing in a field, and then writes on.
 */
export function giveBackKeys(
  ground: HTMLElement,
  isMeant: (control: Element) => boolean = () => true,
  isAside: (control: Element, field: Element) => boolean = () => false,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Weak, or they would hold a card that was deleted. */
  let pressed: WeakRef<HTMLElement> | undefined
  /** Where somebody writes on once all is closed that was opened from beside it. */
  let field: WeakRef<HTMLElement> | undefined
  const dialogAround = (element: Element) => element.closest('[aria-modal="true"]')
  const isOnGround = (element: Element) =>
    dialogAround(element) === dialogAround(ground) && !element.closest('[popover]')

  const press = ({ target }: MouseEvent) => {
    const held = document.activeElement as HTMLElement | null
    const written = held?.matches(':read-write') && isOnGround(held) ? held : field?.deref()
    if (!written || !(target instanceof Element)) return
    const control = target.closest(controls)
    const writesOn = !isOnGround(target) || (control !== null && isAside(control, written))
    field = writesOn ? new WeakRef(written) : undefined
  }
  const giveBack = () => {
    clearTimeout(timer)
    // Once the press has done its work: it may open something, or end in a field.
    timer = setTimeout(() => {
      pressed = undefined
      const held = document.activeElement as HTMLElement | null
      if (!held || dialogAround(held) !== dialogAround(ground) || held.closest(open)) return
      const isControl = held.matches(controls)
      const written = field?.deref()
      field = undefined
      // What was pressed may have gone, as a reference does that is taken away.
      if (written?.checkVisibility() && (isControl || held === document.body)) {
        written.focus({ preventScroll: true })
      } else if (isControl && isMeant(held)) {
        pressed = new WeakRef(held)
        ground.focus({ preventScroll: true })
      }
    })
  }
  /** A list that the mouse has opened may be closed by a key. */
  const release = () => {
    if (field) giveBack()
  }
  const goOn = ({ key, target }: KeyboardEvent) => {
    if (key === 'Shift') return // Tab may follow
    if (key === 'Tab') {
      field = undefined
      if (target === ground) pressed?.deref()?.focus({ preventScroll: true })
    }
    pressed = undefined
  }
  // What floats keeps presses to itself.
  document.addEventListener('mousedown', press, true)
  document.addEventListener('mouseup', giveBack, true)
  document.addEventListener('keydown', goOn, true)
  document.addEventListener('keyup', release, true)
  return () => {
    document.removeEventListener('mousedown', press, true)
    document.removeEventListener('mouseup', giveBack, true)
    document.removeEventListener('keydown', goOn, true)
    document.removeEventListener('keyup', release, true)
    clearTimeout(timer)
  }
}
