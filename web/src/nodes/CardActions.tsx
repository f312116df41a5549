import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { useEditor } from '../canvas/editor'
import { overlap } from '../model/geometry/box'
import { boxOnScreen } from '../model/geometry/view'
import type { Box } from '../model/types'
import './card-actions.css'
import { DownloadLink } from './DownloadLink'

interface Props {
  isShown: boolean
  /** Of the card, in graph units. */
  box: Box
  download?: { address: string; name?: string }
  /** What can be done, as words. */
  children?: ReactNode
  /** Between the words and the download. */
  share?: ReactNode
  /** Behind everything else. */
  more?: ReactNode
  /** Nothing but the words given. */
  isAlone?: boolean
}

/** What can be done with the medium on a selected card, below it. */
export function CardActions(props: Props) {
  const { isShown, box, download, children, share, more, isAlone } = props
  const isInSight = useStore(useEditor().viewport.settled, ({ view, stage }) =>
    overlap(boxOnScreen(box, view), { x: 0, y: 0, ...stage }),
  )
  if (!isShown || !isInSight) return null
  if (isAlone) return <div className="card-actions">{children}</div>
  return (
    <div className="card-actions">
      {children}
      <span />
      {share}
      {download && <DownloadLink {...download} />}
      {more}
    </div>
  )
}
