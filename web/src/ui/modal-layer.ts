import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { holdUndo, isComposing } from './keys'

/** The open dialogs, the topmost last. */
const layers: HTMLElement[] = []

/**
 * Makes an element behave as a dialog while `open`: the page behind does not scroll, the focus goes in, stays
 * in and returns afterwards, and Escape closes. Returns the key handler for the element.
 */
export function useModalLayer(
  ref: RefObject<HTMLElement | null>,
  open: boolean,
  onClose: () => void,
): (event: React.KeyboardEvent) => void {
  const close = useRef(onClose)
  close.current = onClose
  const before = useRef<Element | null>(null)

  useLayoutEffect(() => {
    const layer = ref.current
    if (!open || !layer) return
    before.current = document.activeElement
    const startScrolling = layers.length === 0 ? stopScrolling() : undefined
    layers.push(layer)
    if (!layer.contains(before.current)) {
      ;(layer.querySelector<HTMLElement>('[data-initial-focus]') ?? layer).focus()
    }

    // Keys arrive here when the focused control was taken away or disabled and the focus fell out of the dialog.
    const fallen = (event: KeyboardEvent) => {
      if (layers.at(-1) !== layer || layer.contains(event.target as Node)) return
      if (event.target !== document.body) return handleKey(event, layer, close.current)
      // Pressed again inside, for the shortcuts that the dialog has.
      layer.focus()
      if (!layer.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault()
    }
    document.addEventListener('keydown', fallen)
    return () => {
      document.removeEventListener('keydown', fallen)
      layers.splice(layers.indexOf(layer), 1)
      startScrolling?.()
    }
  }, [ref, open])

  // Not together with the above: while React changes the document it puts the focus back where it was.
  useEffect(() => {
    if (!open) return
    return () => {
      const opener = before.current
      if (opener instanceof HTMLElement && opener.isConnected) opener.focus()
    }
  }, [open])

  return event => {
    if (ref.current) handleKey(event.nativeEvent, ref.current, close.current)
    event.stopPropagation()
  }
}

/** Holds the page where it is, also sideways: it keeps the room that its scroll bar gives up. */
function stopScrolling(): () => void {
  const { style } = document.body
  const { overflow, paddingRight } = style
  const scrollBar = window.innerWidth - document.documentElement.clientWidth
  Object.assign(style, { overflow: 'hidden', paddingRight: `${scrollBar}px` })
  return () => Object.assign(style, { overflow, paddingRight })
}

function handleKey(event: KeyboardEvent, layer: HTMLElement, close: () => void): void {
  if (event.defaultPrevented || isComposing(event)) return
  holdUndo(event)
  if (event.key === 'Escape') {
    event.preventDefault()
    close()
  } else if (event.key === 'Tab') {
    const stops = focusable(layer)
    const at = stops.indexOf(document.activeElement as HTMLElement)
    const leaves = event.shiftKey ? at <= 0 : at < 0 || at === stops.length - 1
    if (!leaves) return
    event.preventDefault()
    ;(event.shiftKey ? stops.at(-1) : stops[0])?.focus()
  }
}

function focusable(layer: HTMLElement): HTMLElement[] {
  const selector =
    'button, input, select, textarea, summary, a[href], [tabindex="0"], [contenteditable="true"]'
  return [...layer.querySelectorAll<HTMLElement>(selector)].filter(
    element =>
      !element.matches(':disabled, [tabindex="-1"], [inert] *') && element.checkVisibility(),
  )
}
