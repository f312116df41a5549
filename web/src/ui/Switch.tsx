import { Check, Minus } from 'lucide-react'
import type { ReactNode } from 'react'
import { Icon } from './Icon'
import './switch.css'

interface Props {
  checked: boolean
  onChange: (checked: boolean) => void
  /** Shown beside the control; with `label` alone it is only read aloud. */
  children?: ReactNode
  label?: string
  disabled?: boolean
}

export function Switch({ checked, onChange, children, label, disabled }: Props) {
  return (
    <label className="tick">
      <input
        type="checkbox"
        role="switch"
        className="switch"
        aria-label={label}
        checked={checked}
        aria-checked={checked}
        disabled={disabled}
        onChange={event => onChange(event.target.checked)}
      />
      {children}
    </label>
  )
}

interface CheckboxProps extends Props {
  /** Some of what it stands for is chosen, and some is not. */
  partly?: boolean
}

export function Checkbox(props: CheckboxProps) {
  const { checked, partly = false, onChange, children, label, disabled } = props
  return (
    <label className="tick">
      <span className="check">
        <input
          ref={input => {
            if (input) input.indeterminate = partly
          }}
          type="checkbox"
          aria-label={label}
          checked={checked}
          disabled={disabled}
          onChange={event => onChange(event.target.checked)}
        />
        <Icon of={partly ? Minus : Check} />
      </span>
      {children}
    </label>
  )
}
