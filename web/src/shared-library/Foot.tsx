import { Check, CircleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { classes } from '../ui/classes'
import { Icon } from '../ui/Icon'
import type { Actions } from '../ui/use-actions'
import './foot.css'

interface Props {
  actions: Actions
  /** What went wrong besides the actions. */
  error?: string
  /** At the left while there is no message. */
  note?: string
  /** Without a rule above. */
  isPlain?: boolean
  children?: ReactNode
}

/** The last row of a view: messages at the left, what leads on at the right. Nothing without either. */
export function Foot({ actions, error, note, isPlain, children }: Props) {
  const fault = actions.error || error
  const isEmpty = !fault && !actions.done && !note && !children
  return (
    <footer className={classes('library-foot', isPlain && 'is-plain')} hidden={isEmpty}>
      {fault ? (
        <p className="is-wrong" role="alert">
          <Icon of={CircleAlert} />
          {fault}
        </p>
      ) : (
        <p role="status">
          {actions.done && <Icon of={Check} />}
          {actions.done || <span className="clip num">{note}</span>}
        </p>
      )}
      {children}
    </footer>
  )
}
