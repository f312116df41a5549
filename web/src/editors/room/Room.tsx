import { type ReactNode, type RefObject, useEffect, useRef } from 'react'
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
  useKeysForPicture(room)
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

/**
 * After a press with the pointer on a button or a slider the keys belong to the picture again, where Space moves it and
 * letters are tools. Whoever works with the keyboard keeps the focus where it is.
 */
function useKeysForPicture(room: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const takeBack = () => {
      clearTimeout(timer)
      // Once the press has done its work: it may open something, or end in a field.
      timer = setTimeout(() => {
        const held = document.activeElement
        const isControl = held?.matches('button, [type="range"]') && room.current?.contains(held)
        const isOpen = held?.matches('[role="combobox"][aria-expanded="true"]')
        if (isControl && !isOpen) room.current?.focus({ preventScroll: true })
      })
    }
    // What floats keeps presses to itself.
    document.addEventListener('pointerup', takeBack, true)
    return () => {
      document.removeEventListener('pointerup', takeBack, true)
      clearTimeout(timer)
    }
  }, [room])
}
