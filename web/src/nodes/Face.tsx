import { type ReactNode, useLayoutEffect, useRef } from 'react'
import type { DataflowNode } from '../model/types'
import { useCardHost } from './card'
import './print.css'

interface Props {
  node: DataflowNode
  height: number
  isSpread?: boolean
  /** Seen through a picture with transparent parts. */
  background?: string
  onClick?: () => void
  onDoubleClick?: () => void
  children: ReactNode
}

/** Where the picture or film lies. The card's ports sit beside its middle. */
export function Face(props: Props) {
  const { node, height, isSpread, background, onClick, onDoubleClick, children } = props
  const { watchPicture } = useCardHost()
  const face = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (face.current) return watchPicture(node.id, face.current)
  }, [watchPicture, node.id])
  return (
    <div
      ref={face}
      className="face"
      style={{ height, background }}
      data-picture=""
      data-spread={isSpread ? '' : undefined}
      onClick={onClick}
      onDoubleClick={
        onDoubleClick &&
        (event => {
          event.stopPropagation()
          onDoubleClick()
        })
      }
    >
      {children}
    </div>
  )
}
