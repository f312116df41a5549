import type { ReactNode } from 'react'
import { Button } from '../../../ui/Button'

interface Props {
  title: string
  options: { value: string; label: string; disabled?: boolean }[]
  value: string | undefined
  onChange: (value: string) => void
  /** Behind the options, such as the button that acts on the choice. */
  children?: ReactNode
}

/** One of a few, all in view. */
export function Choice({ title, options, value, onChange, children }: Props) {
  return (
    <section className="choice">
      <h2>{title}</h2>
      {options.map(({ value: option, label, disabled }) => (
        <Button
          key={option}
          kind="outline"
          className="num"
          aria-pressed={option === value}
          disabled={disabled}
          onClick={() => {
            if (option !== value) onChange(option)
          }}
        >
          {label}
        </Button>
      ))}
      {children}
    </section>
  )
}
