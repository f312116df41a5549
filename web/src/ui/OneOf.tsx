import './one-of.css'

interface Props<Id extends string> {
  /** Read aloud. */
  label: string
  options: readonly { id: Id; label: string; title?: string }[]
  value: Id
  onChange: (id: Id) => void
}

/** A choice between two or three words; the chosen one stands on ink. */
export function OneOf<Id extends string>({ label, options, value, onChange }: Props<Id>) {
  return (
    <span className="one-of" role="group" aria-label={label}>
      {options.map(({ id, label: text, title }) => (
        <button
          key={id}
          type="button"
          title={title}
          aria-pressed={id === value}
          onClick={() => onChange(id)}
        >
          {text}
        </button>
      ))}
    </span>
  )
}
