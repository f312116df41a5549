import type { ReactNode } from 'react'
import './order.css'

interface Props {
  /** A row above: what is ordered, and what is wrong with it. */
  heading?: ReactNode
  /** Settings, the way out and the act; `<span className="gap" />` parts them. */
  children: ReactNode
}

/** The order of a picture editor, below the picture. */
export function Order({ heading, children }: Props) {
  return (
    <div className="bar room-order">
      {heading && <div>{heading}</div>}
      <div>{children}</div>
    </div>
  )
}
