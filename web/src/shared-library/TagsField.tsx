import { sharedTextLimits } from '../model/library/texts'
import { Field } from '../ui/Field'
import { TextField } from '../ui/TextField'

interface Props {
  value: string
  required?: boolean
  onChange: (text: string) => void
}

/** Tags as a text; `parseTags` reads it. */
export function TagsField({ value, required, onChange }: Props) {
  return (
    <Field label="标签">
      {control => (
        <TextField
          {...control}
          required={required}
          data-initial-focus={required || undefined}
          maxLength={sharedTextLimits.tags}
          value={value}
          onChange={event => onChange(event.target.value)}
        />
      )}
    </Field>
  )
}
