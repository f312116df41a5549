import { useRef, useState } from 'react'
import { isComposing } from './keys'
import { useDraft } from './use-draft'

export interface NameOptions {
  name: string
  /** Says why the name could not be stored, and the field stays open; empty when that is said elsewhere. */
  onRename: (name: string) => string | null | Promise<string | null>
  /** What Enter says to an empty field; without it an empty name is as good as none typed. */
  missing?: string
  /** What an empty field stands for. */
  standard?: string
}

interface Options extends NameOptions {
  /** `byKey` says that the focus was still in the field. */
  onClose: (byKey: boolean) => void
}

/** The field that stands in the place of a name: Enter and leaving it keep what was typed, Escape does not. */
export function useNameField({ name, onRename, missing, standard, onClose }: Options) {
  const [saving, setSaving] = useState<string | null>(null)
  const [error, setError] = useState('')
  const byKey = useRef(false)

  const rename = async (text: string) => {
    const isByKey = byKey.current
    const next = text.trim() || standard
    if (!next || next === name) return onClose(isByKey)
    setSaving(text)
    setError('')
    const fault = await onRename(next)
    setSaving(null)
    if (fault === null) return onClose(isByKey)
    setError(fault)
    draft.setText(text)
  }
  const draft = useDraft(name, rename, { rests: false })
  const leave = (isByKey: boolean) => {
    if (saving !== null) return
    if (isByKey && missing && !draft.text.trim()) return setError(missing)
    byKey.current = isByKey
    if (draft.text === name) onClose(isByKey)
    else draft.leave()
  }

  const field = {
    autoFocus: true,
    value: saving ?? draft.text,
    readOnly: saving !== null,
    onFocus: (event: React.FocusEvent<HTMLInputElement>) => event.target.select(),
    onChange: (event: React.ChangeEvent<HTMLInputElement>) => draft.setText(event.target.value),
    onBlur: () => {
      // What was refused is not sent again by turning away.
      if (!error) leave(false)
    },
    onKeyDown(event: React.KeyboardEvent) {
      event.stopPropagation()
      if (isComposing(event)) return
      if (event.key === 'Enter') {
        // Or it would press the button that takes the place of the field, and open it again.
        event.preventDefault()
        leave(true)
      }
      if (event.key === 'Escape' && saving === null) {
        draft.discard()
        onClose(true)
      }
    },
  }
  return { field, error }
}
