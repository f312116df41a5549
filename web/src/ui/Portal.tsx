import { createContext, type ReactNode, type RefObject, useContext } from 'react'
import { createPortal } from 'react-dom'

const Host = createContext<RefObject<Element | null> | null>(null)

/** Whatever opens inside is drawn into this element. */
export const PortalHost = Host.Provider

/**
 * Draws its content outside of where it stands: into the host named around it, else into the editor, else
 * into the body. What happens inside stays inside: no press, key or wheel reaches a canvas around it.
 */
export function Portal({ children }: { children: ReactNode }) {
  const host = useContext(Host)?.current ?? document.querySelector('.ai-editor') ?? document.body
  return createPortal(children, host)
}

const stop = (event: { stopPropagation: () => void }) => event.stopPropagation()

/** For the outermost element of what floats: React events bubble to where the portal stands. */
export const contained = {
  onClick: stop,
  onDoubleClick: stop,
  onPointerDown: stop,
  onPointerMove: stop,
  onPointerUp: stop,
  onContextMenu: stop,
  onWheel: stop,
  onKeyDown: stop,
  onKeyUp: stop,
  onCopy: stop,
  onCut: stop,
  onPaste: stop,
  onDragOver: stop,
  onDrop: stop,
}
