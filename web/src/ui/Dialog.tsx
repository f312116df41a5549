import { X } from 'lucide-react'
import { type ReactNode, useId, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from './Button'
import './dialog.css'
import { useModalLayer } from './modal-layer'
import { animate, motion } from './motion'
import { contained } from './Portal'
import { usePressBeside } from './use-press-beside'
import { useShown } from './use-shown'

interface Props {
  open: boolean
  title: string
  /** A line above the title that says where one is. */
  section?: string
  onClose: () => void
  /** Stays in view below the scrolling body. */
  footer?: ReactNode
  children: ReactNode
}

/** A panel over the whole page for forms and pickers. It grows out of the control that opened it. */
export function Dialog(props: Props) {
  const { open, onClose } = props
  // What the dialog showed last stays visible while it closes.
  const last = useRef(props)
  if (open) last.current = props
  const { title, section, footer, children } = last.current

  const backdrop = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const start = useRef<Keyframe>({})
  const titleId = useId()
  /** What was typed would be lost by the click with which one comes back from another window. */
  const isFilled = useRef(false)
  const shown = useShown(open, backdrop, async veil => {
    const [seconds, held] = [motion.dialogClose, { hold: true }]
    if (panel.current) animate(panel.current, [atRest, start.current], seconds, held)
    await animate(veil, [{ opacity: 1 }, { opacity: 0 }], seconds, held)
  })

  useLayoutEffect(() => {
    if (!open || !panel.current || !backdrop.current) return
    isFilled.current = false
    start.current = startFrom(document.activeElement)
    const { dialogOpen, dialogEasing: easing } = motion
    animate(panel.current, [start.current, atRest], dialogOpen, { easing })
    animate(backdrop.current, [{ opacity: 0 }, { opacity: 1 }], motion.dialogClose)
  }, [open])

  const onKeyDown = useModalLayer(panel, open, onClose)
  const beside = usePressBeside(() => isFilled.current || onClose())

  if (!shown) return null
  return createPortal(
    <div ref={backdrop} className="backdrop" {...contained} {...beside}>
      <div
        ref={panel}
        className="dialog"
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        onKeyDown={onKeyDown}
        onInput={({ target }) => {
          if (!(target as Element).matches('[type="search"]')) isFilled.current = true
        }}
      >
        <header>
          <div>
            {section && <p>{section}</p>}
            <h2 id={titleId} className="panel-title clip" title={title}>
              {title}
            </h2>
          </div>
          <IconButton icon={X} label="关闭编辑面板" size={20} onClick={onClose} />
        </header>
        <div className="dialog-body">{children}</div>
        {footer && <footer>{footer}</footer>}
      </div>
    </div>,
    document.body,
  )
}

const atRest: Keyframe = { opacity: 1, transform: 'none' }

/** A fifth of the way towards the opener, so that the eye knows where the panel came from. */
function startFrom(opener: Element | null): Keyframe {
  let x = 0
  let y = 8
  if (opener && opener !== document.body) {
    const box = opener.getBoundingClientRect()
    x = 0.22 * (box.left + box.width / 2 - window.innerWidth / 2)
    y = 0.22 * (box.top + box.height / 2 - window.innerHeight / 2)
  }
  return { opacity: 0, transform: `translate(${x}px, ${y}px) scale(0.91)` }
}
