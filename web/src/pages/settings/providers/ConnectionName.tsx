import { useEffect, useRef, useState } from 'react'
import { isComposing } from '../../../ui/keys'
import { TextField } from '../../../ui/TextField'

interface Props {
  name: string
  disabled: boolean
  onFault: (message: string) => void
  onRename: (name: string) => Promise<boolean>
}

const longest = 80

/** The name of a connection; a click turns it into a field. */
export function ConnectionName({ name, disabled, onFault, onRename }: Props) {
  const [typed, setTyped] = useState<string | null>(null)
  const button = useRef<HTMLButtonElement>(null)
  const refocus = useRef(false)
  const ended = useRef(false)

  useEffect(() => {
    if (typed === null && refocus.current) button.current?.focus()
    if (typed === null) refocus.current = false
  }, [typed])

  if (typed === null) {
    return (
      <button
        ref={button}
        type="button"
        className="connection-name clip"
        title="重命名"
        disabled={disabled}
        onClick={() => {
          ended.current = false
          setTyped(name)
        }}
      >
        {name}
      </button>
    )
  }

  const close = (byKey: boolean) => {
    ended.current = true
    refocus.current = byKey
    setTyped(null)
  }
  const commit = async (byKey: boolean) => {
    if (ended.current) return
    const next = typed.trim()
    if (!next || next === name) return close(byKey)
    if ([...next].length > longest) return onFault(`API 名称不能超过 ${longest} 个字符`)
    ended.current = true
    if (await onRename(next)) close(byKey)
    else ended.current = false
  }
  return (
    <TextField
      aria-label="API 名称"
      autoFocus
      value={typed}
      onFocus={event => event.target.select()}
      onChange={event => setTyped(event.target.value)}
      onBlur={() => commit(false)}
      onKeyDown={event => {
        if (isComposing(event)) return
        if (event.key === 'Enter') commit(true)
        if (event.key === 'Escape') close(true)
      }}
    />
  )
}
