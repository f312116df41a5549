import { type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react'
import { useEditor } from '../canvas/editor'
import type { DataflowNode, Id } from '../model/types'
import './print.css'

interface Props {
  node: DataflowNode
  height: number
  isSpread?: boolean
  /** Seen through a picture with transparent parts. */
  background?: string
  title?: string
  onClick?: () => void
  onDoubleClick?: () => void
  children: ReactNode
}

/** For the element that holds what a card shows: the ports sit beside its middle. */
export function useFace(nodeId: Id): RefObject<HTMLDivElement | null> {
  const { measures } = useEditor()
  const face = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (face.current) return measures.watchPicture(nodeId, face.current)
  }, [measures, nodeId])
  return face
}

/** Where the picture or film lies. */
export function Face(props: Props) {
  const { node, height, isSpread, background, title, onClick, onDoubleClick, children } = props
  const face = useFace(node.id)
  return (
    <div
      ref={face}
      className="face"
      style={{ height, background }}
      title={title}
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
