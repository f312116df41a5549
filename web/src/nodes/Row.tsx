import type { ReactNode } from 'react'
import { settingsAddress } from '../host/addresses'
import { classes } from '../ui/classes'
import { Link } from '../ui/Link'
import { type Option, Select } from '../ui/Select'
import './ticket.css'

interface RowProps {
  label: string
  /** For content of more than one line. */
  isTall?: boolean
  children: ReactNode
}

/** One row of a job ticket: what it is about, and beside it the value. */
export function Row({ label, isTall, children }: RowProps) {
  return (
    <div className={classes('ticket-row', isTall && 'is-tall')}>
      <span className="ticket-label">{label}</span>
      {children}
    </div>
  )
}

/** In place of a choice: why there is none, and the way to where that changes. */
export function Missing({
  label,
  tab = 'models',
  children,
}: {
  label: string
  tab?: 'models' | 'providers'
  children: string
}) {
  return (
    <Row label={label}>
      <Link className="ticket-link" href={settingsAddress(tab)}>
        {children}
      </Link>
    </Row>
  )
}

interface ChoiceProps {
  label: string
  /** Read aloud where the label is too short alone. */
  name?: string
  options: readonly Option[]
  value?: string
  placeholder?: string
  disabled?: boolean
  minWidth?: number
  onChange: (value: string) => void
}

export function Choice({ label, name = label, options, ...rest }: ChoiceProps) {
  return (
    <Row label={label}>
      <Select className="num" look="plain" label={name} options={[...options]} {...rest} />
    </Row>
  )
}

interface NumberProps {
  label: string
  name?: string
  value: number
  min: number
  max: number
  step?: number
  unit?: string
  disabled?: boolean
  onChange: (value: number) => void
}

/** A whole number; what is typed counts once it lies in the range. */
export function NumberRow({ label, name = label, unit, onChange, value, ...range }: NumberProps) {
  return (
    <Row label={label}>
      <span className="ticket-number">
        <input
          type="number"
          className="num"
          aria-label={name}
          defaultValue={value}
          key={value}
          {...range}
          onBlur={({ target }) => {
            const isValid = target.value !== '' && target.validity.valid
            if (isValid && target.valueAsNumber !== value) onChange(target.valueAsNumber)
            else target.value = String(value)
          }}
          onKeyDown={event => event.key === 'Enter' && event.currentTarget.blur()}
        />
        {unit && <span className="muted">{unit}</span>}
      </span>
    </Row>
  )
}
