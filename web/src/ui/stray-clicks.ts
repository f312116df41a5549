const controls =
  'button, a, input, label, summary, [role="option"], [role^="menuitem"], [role="switch"], [role="tab"], .backdrop'

/**
 * Keeps the second click of a double click from a control that came to lie there with the first, such as what stood behind
 * a list that has closed, or the answer to a question that has opened. That may be paid, or lost for good.
 */
export function ignoreStrayClicks(): void {
  /** Weak, or it would hold a page that was left. */
  let last: WeakRef<Element> | undefined
  const listen = (event: MouseEvent) => {
    const control = event.target instanceof Element ? event.target.closest(controls) : null
    const isStray = event.detail > 1 && control !== null && control !== last?.deref()
    last = control ? new WeakRef(control) : undefined
    if (!isStray) return
    event.preventDefault()
    event.stopPropagation()
  }
  window.addEventListener('click', listen, { capture: true })
}
