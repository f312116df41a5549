import { type ButtonHTMLAttributes, useEffect, useRef, useState } from 'react'
import { ErrorLine } from './Field'
import { TextField } from './TextField'
import { type NameOptions, useNameField } from './use-name-field'

interface Props extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'name'>, NameOptions {
  /** Of the field. */
  label: string
  maxLength?: number
}

/** A name on a button; a click turns it into a field. */
export function EditableName(props: Props) {
  const { name, onRename, missing, standard, label, maxLength, ...rest } = props
  const [isOpen, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const refocus = useRef(false)
  useEffect(() => {
    if (!isOpen && refocus.current) button.current?.focus()
    refocus.current = false
  }, [isOpen])

  if (!isOpen) return <button ref={button} type="button" onClick={() => setOpen(true)} {...rest} />
  const close = (byKey: boolean) => {
    refocus.current = byKey
    setOpen(false)
  }
  return <NameField {...{ name, onRename, missing, standard, label, maxLength }} onClose={close} />
}

function NameField({
  label,
  maxLength,
  ...options
}: Pick<Props, 'label' | 'maxLength'> & Parameters<typeof useNameField>[0]) {
  const { field, error } = useNameField(options)
  return (
    <div className="renaming">
      <TextField aria-label={label} maxLength={maxLength} invalid={error !== ''} {...field} />
      <ErrorLine>{error}</ErrorLine>
    </div>
  )
}
