import { useId, useRef, useState } from 'react'
import type { ApiConnection } from '../../../api/settings'
import type { FieldControl } from '../../../ui/Field'
import { Floating } from '../../../ui/Floating'
import { isComposing, moveByKey } from '../../../ui/keys'
import { TextField } from '../../../ui/TextField'

interface Props {
  value: string
  onChange: (address: string) => void
  known: ApiConnection[]
  control: FieldControl
}

/** A gateway address; suggests the ones already in use. */
export function AddressField({ value, onChange, known, control }: Props) {
  const [isOpen, setOpen] = useState(false)
  const [at, setAt] = useState(-1)
  const field = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const listId = useId()

  const wanted = value.trim().toLowerCase()
  const names = new Map<string, string[]>()
  for (const { baseUrl, name } of known) {
    if (!`${baseUrl}\n${name}`.toLowerCase().includes(wanted)) continue
    names.set(baseUrl, [...(names.get(baseUrl) ?? []), name])
  }
  const found = [...names]
  const shows = isOpen && found.some(([address]) => address !== value)

  const choose = (address: string) => {
    onChange(address)
    setOpen(false)
  }
  const onKeyDown = (event: React.KeyboardEvent) => {
    if (isComposing(event)) return
    const isArrow = event.key === 'ArrowUp' || event.key === 'ArrowDown'
    if (event.key === 'Enter' && shows && found[at]) choose(found[at][0])
    else if (isArrow && !shows) {
      setOpen(true)
      setAt(0)
    } else if (isArrow) {
      const target = moveByKey(event.key, at, found.length) ?? -1
      setAt(target)
      list.current?.children[target]?.scrollIntoView({ block: 'nearest' })
    } else return
    event.preventDefault()
  }

  return (
    <div ref={field}>
      <TextField
        {...control}
        role="combobox"
        aria-expanded={shows}
        aria-controls={shows ? listId : undefined}
        aria-activedescendant={shows && found[at] ? `${listId}${at}` : undefined}
        aria-autocomplete="list"
        placeholder="https://"
        value={value}
        onChange={event => {
          onChange(event.target.value)
          setOpen(true)
          setAt(-1)
        }}
        onBlur={() => setOpen(false)}
        onKeyDown={onKeyDown}
      />
      <Floating
        ref={list}
        id={listId}
        role="listbox"
        aria-label="已有的接口地址"
        className="select-list addresses"
        open={shows}
        anchor={field}
        minWidth={300}
        maxHeight={260}
        onClose={() => setOpen(false)}
      >
        {found.map(([address, users], index) => (
          <div
            key={address}
            id={`${listId}${index}`}
            role="option"
            tabIndex={-1}
            aria-selected={index === at}
            // The field keeps the focus.
            onMouseDown={event => event.preventDefault()}
            onClick={() => choose(address)}
          >
            <span className="clip">{address}</span>
            <small className="clip">{users.join('、')}</small>
          </div>
        ))}
      </Floating>
    </div>
  )
}
