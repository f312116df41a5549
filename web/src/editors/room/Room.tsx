import { type ReactNode, useEffect, useRef } from 'react'
import { giveBackKeys } from '../../ui/give-back-keys'
import { useModalLayer } from '../../ui/modal-layer'
import { contained, Portal } from '../../ui/Portal'
import './room.css'

interface Props {
  /** Read aloud. */
  label: string
  title: string
  /** Beside the title: what to do, or how it goes. */
  status: ReactNode
  /** Escape, unless a drawing is under way. */
  onClose: () => void
  /** Keys pressed inside, before the room takes its own; prevent the default of those that are used. */
  onKey?: (event: React.KeyboardEvent) => void
  children: ReactNode
}

/**
 * A picture editor that fills the window. Tools stand left, undo and zoom in the lower left corner, settings with the
 * way out and the act below the picture, what there is on the right.
 */
export function Room({ label, title, status, onClose, onKey, children }: Props) {
  const room = useRef<HTMLDivElement>(null)
  const onModalKey = useModalLayer(room, true, onClose)
  useEffect(() => {
    // Who sets the brush turns to the picture.
    const isAside = (control: Element) =>
      control.matches('.room-order :not(.one-of *, .room-setting *)')
    if (room.current) return giveBackKeys(room.current, undefined, isAside)
  }, [])
  return (
    <Portal>
      <div
        ref={room}
        className="room"
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
        {...contained}
        onKeyDown={event => {
          onKey?.(event)
          onModalKey(event)
        }}
      >
        {children}
        <header>
          <h2 className="panel-title">{title}</h2>
          <p className="secondary num" role="status">
            {status}
          </p>
        </header>
      </div>
    </Portal>
  )
}
