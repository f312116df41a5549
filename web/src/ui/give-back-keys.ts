const controls = 'button, a, input:is([type="range"], [type="checkbox"])'

/**
 * After a press with the pointer on a button or a slider the keys belong to `ground` again, where Space moves the view: it
 * would press the button once more, and that may be paid. Whoever works with the keyboard keeps the focus where it is, and
 * so does what plays, which says `data-keeps-keys`: there the next space means a pause.
 */
export function giveBackKeys(
  ground: HTMLElement,
  isMeant: (control: Element) => boolean = () => true,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const dialogAround = (element: Element) => element.closest('[aria-modal="true"]')
  const giveBack = () => {
    clearTimeout(timer)
    // Once the press has done its work: it may open something, or end in a field.
    timer = setTimeout(() => {
      const held = document.activeElement
      if (!held?.matches(controls) || dialogAround(held) !== dialogAround(ground)) return
      // An open menu or list belongs to its button.
      const isKept = held.closest('[aria-haspopup][aria-expanded="true"], [data-keeps-keys]')
      if (!isKept && isMeant(held)) ground.focus({ preventScroll: true })
    })
  }
  // What floats keeps presses to itself.
  document.addEventListener('mouseup', giveBack, true)
  return () => {
    document.removeEventListener('mouseup', giveBack, true)
    clearTimeout(timer)
  }
}
