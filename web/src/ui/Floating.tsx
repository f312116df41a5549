import { type HTMLAttributes, type RefObject, useLayoutEffect, useRef } from 'react'
import { classes } from './classes'
import './floating.css'
import { holdUndo, isComposing } from './keys'
import { animate, motion } from './motion'
import { contained, Portal, PortalHost } from './Portal'
import { hasLeft, type PlacementOptions, placeBeside } from './placement'
import { useShown } from './use-shown'

interface Props extends HTMLAttributes<HTMLDivElement>, PlacementOptions {
  open: boolean
  anchor: RefObject<HTMLElement | null>
  /** Escape, a press outside, another floating panel, or the anchor leaving the window. */
  onClose: () => void
  /** Keys pressed inside. No other than Tab gets out, which a dialog around may have to hold back. */
  onKey?: (event: KeyboardEvent) => void
  ref: RefObject<HTMLDivElement | null>
}

/** The open panels, each with what closes it. */
const openPanels = new Map<HTMLElement, () => void>()

/**
 * A panel beside its anchor, above everything else. It follows the anchor, slides in and out, and closes
 * when another one opens that does not stand inside it.
 */
export function Floating({
  open,
  anchor,
  onClose,
  onKey,
  minWidth,
  preferAbove,
  alignEnd,
  maxHeight,
  side,
  className,
  ref,
  children,
  ...rest
}: Props) {
  const shown = useShown(open, ref, panel =>
    animate(panel, [visible, hidden(panel)], motion.exit, { hold: true }),
  )
  const close = useRef(onClose)
  close.current = onClose

  useLayoutEffect(() => {
    const panel = ref.current
    const button = anchor.current
    if (!open || !panel || !button) return
    panel.showPopover()

    let frame = 0
    const place = () => {
      const edges = button.getBoundingClientRect()
      // Without the scroll bars of the window.
      const { clientWidth: width, clientHeight: height } = document.documentElement
      const size = { width, height }
      if (hasLeft(edges, size)) return close.current()
      const content = panel.scrollHeight + panel.offsetHeight - panel.clientHeight
      const options = { minWidth, preferAbove, alignEnd, maxHeight, side }
      const placement = placeBeside(edges, content, size, options)
      panel.style.left = `${placement.left}px`
      panel.style.top = `${placement.top}px`
      panel.style.width = `${placement.width}px`
      panel.style.maxHeight = `${placement.maxHeight}px`
      panel.dataset.side = placement.above ? 'above' : 'below'
      frame = requestAnimationFrame(place)
    }
    place()
    animate(panel, [hidden(panel), visible], motion.menu)
    return () => cancelAnimationFrame(frame)
  }, [open, anchor, ref, minWidth, preferAbove, alignEnd, maxHeight, side])

  useLayoutEffect(() => {
    const panel = ref.current
    const button = anchor.current
    if (!open || !panel || !button) return
    for (const [other, closeOther] of openPanels) {
      if (!other.contains(button)) closeOther()
    }
    openPanels.set(panel, () => close.current())
    const pressed = (event: PointerEvent) => {
      const path = event.composedPath()
      if (!path.includes(panel) && !path.includes(button)) close.current()
    }
    const escaped = (event: KeyboardEvent) => {
      const isTopmost = [...openPanels.keys()].at(-1) === panel
      if (event.key !== 'Escape' || isComposing(event) || !isTopmost) return
      event.preventDefault()
      event.stopPropagation()
      if (panel.contains(document.activeElement)) button.focus()
      close.current()
    }
    window.addEventListener('pointerdown', pressed, true)
    window.addEventListener('keydown', escaped, true)
    return () => {
      window.removeEventListener('pointerdown', pressed, true)
      window.removeEventListener('keydown', escaped, true)
      openPanels.delete(panel)
    }
  }, [open, anchor, ref])

  if (!shown) return null
  return (
    <Portal>
      <div
        ref={ref}
        popover="manual"
        className={classes('floating', className)}
        {...contained}
        {...rest}
        onKeyDown={event => {
          onKey?.(event.nativeEvent)
          holdUndo(event.nativeEvent)
          if (event.key !== 'Tab') event.stopPropagation()
        }}
        inert={!open}
      >
        <PortalHost value={ref}>{children}</PortalHost>
      </div>
    </Portal>
  )
}

const visible: Keyframe = { opacity: 1, transform: 'none' }

function hidden(panel: HTMLElement): Keyframe {
  const distance = panel.dataset.side === 'above' ? motion.slide : -motion.slide
  return { opacity: 0, transform: `translateY(${distance}px)` }
}
