const controls = 'button, a, input:is([type="range"], [type="checkbox"])'
const fields = 'textarea, input:not([type="range"], [type="checkbox"])'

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
  let field: WeakRef<HTMLElement> | undefined
  const press = ({ target }: MouseEvent) => {
    const held = document.activeElement as HTMLElement | null
    // A choice in a list takes more than one press.
    if (held?.closest('[aria-expanded="true"], [popover]')) return
    const control = target instanceof Element && target.closest(controls)
    const isWriting = control && held?.matches(fields) && isAside(control, held)
    field = held && isWriting ? new WeakRef(held) : undefined
  }
  const dialogAround = (element: Element) => element.closest('[aria-modal="true"]')
  const giveBack = () => {
    clearTimeout(timer)
    // Once the press has done its work: it may open something, or end in a field.
    timer = setTimeout(() => {
      pressed = undefined
      const held = document.activeElement as HTMLElement | null
      const isControl = held?.matches(controls)
      if (!held || dialogAround(held) !== dialogAround(ground)) return
      // An open menu or list belongs to its button.
      if (held.closest('[aria-haspopup][aria-expanded="true"], [data-keeps-keys]')) return
      const written = field?.deref()
      // What was pressed may have gone, as a reference does that is taken away.
      if (written?.isConnected && (isControl || held === document.body)) {
        written.focus({ preventScroll: true })
      } else if (isControl && isMeant(held)) {
        pressed = new WeakRef(held)
        ground.focus({ preventScroll: true })
      }
    })
  }
  const goOn = ({ key, target }: KeyboardEvent) => {
    if (key === 'Tab' && target === ground) pressed?.deref()?.focus({ preventScroll: true })
    pressed = undefined
  }
  ground.addEventListener('keydown', goOn)
  // What floats keeps presses to itself.
  document.addEventListener('mousedown', press, true)
  document.addEventListener('mouseup', giveBack, true)
  return () => {
    ground.removeEventListener('keydown', goOn)
    document.removeEventListener('mousedown', press, true)
    document.removeEventListener('mouseup', giveBack, true)
    clearTimeout(timer)
  }
}
