import { type RefObject, useEffect, useRef, useState } from 'react'

/**
 * Whether to draw an element that opens and closes: it stays until `leave`, its closing animation, has ended.
 * Opened again meanwhile, it stands still where it belongs.
 */
export function useShown(
  open: boolean,
  ref: RefObject<HTMLElement | null>,
  leave: (element: HTMLElement) => Promise<unknown>,
): boolean {
  const [shown, setShown] = useState(open)
  if (open && !shown) setShown(true)
  const animateOut = useRef(leave)
  animateOut.current = leave

  useEffect(() => {
    const element = ref.current
    if (open || !element) return
    let reopened = false
    animateOut.current(element).then(() => {
      if (!reopened) setShown(false)
    })
    return () => {
      reopened = true
      for (const animation of element.getAnimations({ subtree: true })) animation.cancel()
    }
  }, [open, ref])
  return shown
}
