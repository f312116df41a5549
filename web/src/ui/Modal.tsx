import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { classes } from './classes'
import './dialog.css'
import { useModalLayer } from './modal-layer'
import { animate, motion } from './motion'
import { contained, Portal } from './Portal'
import { usePressBeside } from './use-press-beside'

interface Props {
  onClose: () => void
  label: string
  className?: string
  /** For work that would be lost: nothing beside the panel can be reached, and a press there does not close it. */
  firm?: boolean
  /** Keys pressed inside, before the panel takes its own; prevent the default of those that are used. */
  onKey?: (event: React.KeyboardEvent) => void
  children: ReactNode
}

/** A plain panel in the middle of a darkened page. Shown as long as it is rendered. */
export function Modal({ onClose, label, className, firm, onKey, children }: Props) {
  const panel = useRef<HTMLDivElement>(null)
  const beside = usePressBeside(() => firm || onClose())
  const onKeyDown = useModalLayer(panel, true, onClose)
  useLayoutEffect(() => (panel.current && firm ? holdBack(panel.current) : undefined), [firm])
  useLayoutEffect(() => {
    const start = { opacity: 0, transform: `translateY(${motion.slide}px)` }
    if (panel.current) animate(panel.current, [start, { opacity: 1 }], motion.view)
  }, [])
  return (
    <Portal>
      <div className="backdrop" {...contained} {...beside}>
        <div
          ref={panel}
          className={classes('modal', className)}
          role="dialog"
          aria-modal="true"
          aria-label={label}
          tabIndex={-1}
          onKeyDown={event => {
            onKey?.(event)
            onKeyDown(event)
          }}
        >
          {children}
        </div>
      </div>
    </Portal>
  )
}

/** Takes everything around a panel out of reach, for pointer, keys and reading aloud, until it is given back. */
function holdBack(panel: HTMLElement): () => void {
  const held: Element[] = []
  for (let inner: Element = panel; inner.parentElement; inner = inner.parentElement) {
    for (const beside of inner.parentElement.children) {
      if (beside === inner || beside.hasAttribute('inert')) continue
      beside.toggleAttribute('inert', true)
      held.push(beside)
    }
  }
  return () => {
    for (const element of held) element.removeAttribute('inert')
  }
}
