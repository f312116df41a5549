import type { ReactNode } from 'react'
import { classes } from '../../ui/classes'
import './order.css'

interface Props {
  /** Above everything: a longer request. */
  request?: ReactNode
  /** A row above: what is ordered, and what is wrong with it. */
  heading?: ReactNode
  /** Its words need more room. */
  isWide?: boolean
  /** Settings, the way out and the act; `<span className="gap" />` parts them. */
  children: ReactNode
}

/** The order of a picture editor, below the picture. */
export function Order({ request, heading, isWide, children }: Props) {
  return (
    <div className={classes('bar room-order', isWide && 'is-wide')} data-writes-on="here">
      {request}
      {heading && <div>{heading}</div>}
      <div>{children}</div>
    </div>
  )
}
