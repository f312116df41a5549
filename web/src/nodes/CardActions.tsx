import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { useEditor } from '../canvas/editor'
import { overlap } from '../model/geometry/box'
import { boxOnScreen } from '../model/geometry/view'
import type { Box } from '../model/types'
import { classes } from '../ui/classes'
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

/** On screen, as long as the longest of them are. */
const longest = 470

/** What can be done with the medium on a selected card, below it. */
export function CardActions(props: Props) {
  const { isShown, box, download, children, share, more, isAlone } = props
  const side = useStore(useEditor().viewport.settled, ({ view, stage }) => {
    const card = boxOnScreen(box, view)
    if (!overlap(card, { x: 0, y: 0, ...stage })) return undefined
    return card.x + longest > stage.width ? 'end' : 'start'
  })
  if (!isShown || !side) return null
  const bar = classes('card-actions', side === 'end' && 'is-at-end')
  if (isAlone) return <div className={bar}>{children}</div>
  return (
    <div className={bar}>
      {children}
      <span />
      {share}
      {download && <DownloadLink {...download} />}
      {more}
    </div>
  )
}
