import type { InputHTMLAttributes } from 'react'
import { classes } from './classes'
import './slider.css'

interface Props extends Omit<InputHTMLAttributes<HTMLInputElement>, 'onChange' | 'value'> {
  value: number
  min: number
  max: number
  /** Read aloud; leave it out inside a `Field`. */
  label?: string
  onChange: (value: number) => void
}

/** Picks a number; arrow keys move by one step. */
export function Slider({ value, min, max, label, onChange, className, style, ...rest }: Props) {
  const part = max > min ? (value - min) / (max - min) : 0
  return (
    <input
      type="range"
      className={classes('slider', className)}
      style={{ ...style, '--part': part } as React.CSSProperties}
      aria-label={label}
      min={min}
      max={max}
      value={value}
      onChange={event => onChange(event.target.valueAsNumber)}
      {...rest}
    />
  )
}
