import { Check } from 'lucide-react'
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

export function Checkbox({ checked, onChange, children, label, disabled }: Props) {
  return (
    <label className="tick">
      <span className="check">
        <input
          type="checkbox"
          aria-label={label}
          checked={checked}
          disabled={disabled}
          onChange={event => onChange(event.target.checked)}
        />
        <Icon of={Check} />
      </span>
      {children}
    </label>
  )
}
