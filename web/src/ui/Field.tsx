import { CircleAlert } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { classes } from './classes'
import './field.css'
import { Icon } from './Icon'

/** What the control inside a `Field` must carry. */
export interface FieldControl {
  id: string
  'aria-describedby': string | undefined
}

interface Props {
  label: string
  /** Below the control; gives way to the error. */
  hint?: ReactNode
  error?: string | null
  className?: string
  children: (control: FieldControl) => ReactNode
}

/** A label above a control, and below it a hint or what is wrong. */
export function Field({ label, hint, error, className, children }: Props) {
  const id = useId()
  const noteId = `${id}note`
  const note = error || hint
  return (
    <div className={classes('field', className)}>
      <label htmlFor={id}>{label}</label>
      {children({ id, 'aria-describedby': note ? noteId : undefined })}
      {note && (
        <div id={noteId} className={error ? 'wrong' : 'hint'} role={error ? 'alert' : undefined}>
          {error && <Icon of={CircleAlert} />}
          {note}
        </div>
      )}
    </div>
  )
}

/** What went wrong, in one line that can be marked and copied. Shows nothing without a message. */
export function ErrorLine({ children }: { children?: ReactNode }) {
  if (!children) return null
  return (
    <p className="wrong" role="alert" data-control="">
      <Icon of={CircleAlert} />
      {children}
    </p>
  )
}
