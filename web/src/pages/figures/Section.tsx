import type { ReactNode } from 'react'
import { classes } from '../../ui/classes'
import './figures.css'

interface Props {
  title: string
  /** Behind the title, in small. */
  note?: ReactNode
  /** At the right end of the heading. */
  end?: ReactNode
  id?: string
  className?: string
  children: ReactNode
}

/** A part of a page of figures, below its heading. */
export function Section({ title, note, end, id, className, children }: Props) {
  return (
    <section id={id} className={classes('figure-section', className)}>
      <header>
        <h2>{title}</h2>
        {note && <span className="num">{note}</span>}
        {end && <div className="num">{end}</div>}
      </header>
      {children}
    </section>
  )
}
