import { Check, ChevronDown } from 'lucide-react'
import { type ReactNode, useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import { classes } from './classes'
import { Floating } from './Floating'
import { Icon } from './Icon'
import { isComposing, moveByKey } from './keys'
import './select.css'
import { type Option, optionGroups, typedOption } from './options'

export type { Option }

interface Props {
  options: Option[]
  /** Without it the control remembers the choice itself. */
  value?: string
  onChange?: (value: string) => void
  /** Read aloud; leave it out inside a `Field`, which has its own label. */
  label?: string
  id?: string
  placeholder?: string
  /** Shown on the button in place of the chosen label. */
  trigger?: ReactNode
  disabled?: boolean
  invalid?: boolean
  /** Opens as soon as a mouse rests on it. */
  openOnHover?: boolean
  preferAbove?: boolean
  /** Of the list; 280 in pickers of models. */
  minWidth?: number
  /** `plain` drops the rule below, for bars and cards. */
  look?: 'field' | 'plain'
  className?: string
}

/** In milliseconds. A hand that is slow on its way to what the list would cover does not rest that long. */
const restTime = 200

/**
 * A button that came to lie below the mouse was not pointed at, such as one that a closing list has uncovered: its own list
 * would open on the way to what is meant next.
 */
function isPointedAt({ currentTarget, nativeEvent }: React.PointerEvent): boolean {
  const { clientX, clientY, movementX, movementY } = nativeEvent
  // It has come into the window here.
  if (movementX === 0 && movementY === 0) return true
  const { left, right, top, bottom } = currentTarget.getBoundingClientRect()
  const [x, y] = [clientX - movementX, clientY - movementY]
  return x < left || x > right || y < top || y > bottom
}

/** How the open list was asked for decides where the focus goes and what a leaving mouse does. */
type Opened = { by: 'hover' | 'click' | 'key'; at?: number } | null

export function Select({
  options,
  value,
  onChange,
  label,
  id,
  placeholder = '请选择',
  trigger,
  disabled,
  invalid,
  openOnHover = true,
  preferAbove,
  minWidth,
  look = 'field',
  className,
}: Props) {
  const [remembered, setRemembered] = useState<string>()
  const [opened, setOpened] = useState<Opened>(null)
  const button = useRef<HTMLButtonElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const hover = useRef(0)
  /** Whether the mouse that is over it has come to it; null until it has moved there. */
  const isMeant = useRef<boolean | null>(null)
  const typed = useRef({ text: '', at: 0 })
  const listId = useId()
  const ownId = useId()

  const { ungrouped, groups } = optionGroups(options)
  const inOrder = [...ungrouped, ...groups.flatMap(group => group.options)]
  const enabled = inOrder.filter(option => !option.disabled)
  const shown = value ?? remembered
  const chosen = options.find(option => option.value === shown)
  const off = disabled || enabled.length === 0

  const elementOf = (option?: Option) =>
    [...(list.current?.querySelectorAll<HTMLElement>('[role="option"]') ?? [])].find(
      element => element.dataset.value === option?.value,
    )

  const close = (refocus = false) => {
    window.clearTimeout(hover.current)
    isMeant.current = false
    setOpened(null)
    if (refocus) button.current?.focus()
  }

  const choose = (option: Option) => {
    if (option.disabled) return
    close(true)
    if (option.value === shown) return
    setRemembered(option.value)
    onChange?.(option.value)
  }

  useEffect(() => () => window.clearTimeout(hover.current), [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for every opening
  useLayoutEffect(() => {
    if (!opened) return
    const start = elementOf(opened.at === undefined ? (chosen ?? enabled[0]) : enabled[opened.at])
    start?.scrollIntoView({ block: 'nearest' })
    if (opened.by === 'key') start?.focus()
  }, [opened])

  const hovered = (inside: boolean, pointer: string) => {
    if (!openOnHover || off || pointer !== 'mouse') return
    window.clearTimeout(hover.current)
    if (inside) {
      if (!opened) hover.current = window.setTimeout(() => setOpened({ by: 'hover' }), restTime)
    } else if (opened?.by === 'hover') {
      hover.current = window.setTimeout(() => {
        if (!list.current?.contains(document.activeElement)) setOpened(null)
      }, 180)
    }
  }

  const onKey = (event: KeyboardEvent) => {
    if (off || isComposing(event) || event.ctrlKey || event.metaKey || event.altKey) return
    const { key } = event
    if (key === 'Tab') {
      if (opened) close(true)
      return
    }
    const focused = enabled.findIndex(option => elementOf(option) === document.activeElement)
    const target = moveByKey(key, focused, enabled.length)
    if (key === 'Enter' || key === ' ') {
      if (!opened) setOpened({ by: 'key' })
      else if (focused >= 0) choose(enabled[focused])
      else close(true)
    } else if (target !== null) {
      if (opened && (focused >= 0 || key === 'Home' || key === 'End')) {
        elementOf(enabled[target])?.focus()
      } else {
        const last = key === 'ArrowUp' || key === 'End'
        setOpened({ by: 'key', at: chosen ? undefined : last ? enabled.length - 1 : 0 })
      }
    } else if (key.length === 1) {
      const now = event.timeStamp
      const text = (now - typed.current.at < 650 ? typed.current.text : '') + key
      typed.current = { text, at: now }
      const found = typedOption(enabled, text, focused)
      if (found < 0) return
      if (opened) elementOf(enabled[found])?.focus()
      else setOpened({ by: 'key', at: found })
    } else {
      return
    }
    event.preventDefault()
    event.stopPropagation()
  }

  // Listening on the elements themselves keeps the keys from a canvas around them.
  const keyHandler = useRef(onKey)
  keyHandler.current = onKey
  useEffect(() => {
    const element = button.current
    const listen = (event: KeyboardEvent) => keyHandler.current(event)
    element?.addEventListener('keydown', listen)
    return () => element?.removeEventListener('keydown', listen)
  }, [])

  const item = (option: Option) => (
    <div
      key={option.value}
      role="option"
      tabIndex={-1}
      data-value={option.value}
      aria-selected={option === chosen}
      aria-disabled={option.disabled || undefined}
      onClick={() => choose(option)}
    >
      <span className="clip">{option.label}</span>
      {option === chosen && <Icon of={Check} />}
      {option.description && <small>{option.description}</small>}
    </div>
  )

  return (
    <>
      <button
        ref={button}
        id={id ?? ownId}
        type="button"
        role="combobox"
        aria-haspopup="listbox"
        aria-expanded={opened !== null}
        aria-controls={opened ? listId : undefined}
        aria-label={label}
        aria-invalid={invalid || undefined}
        disabled={off}
        className={classes('select', `is-${look}`, className)}
        onClick={() => (opened && opened.by !== 'hover' ? close() : setOpened({ by: 'click' }))}
        onPointerEnter={() => {
          isMeant.current = null
        }}
        onPointerMove={event => {
          isMeant.current ??= isPointedAt(event)
          // Each movement puts it off: a mouse on its way to what the list would cover opens nothing.
          if (isMeant.current) hovered(true, event.pointerType)
        }}
        onPointerLeave={event => hovered(false, event.pointerType)}
      >
        <span className={classes('clip', !chosen && !trigger && 'muted')}>
          {trigger ?? chosen?.label ?? placeholder}
        </span>
        <Icon of={ChevronDown} />
      </button>
      <Floating
        ref={list}
        id={listId}
        role="listbox"
        aria-labelledby={id ?? ownId}
        className="select-list"
        open={opened !== null}
        anchor={button}
        onClose={() => close()}
        minWidth={minWidth ?? (groups.length ? 248 : 156)}
        preferAbove={preferAbove}
        onPointerEnter={event => hovered(true, event.pointerType)}
        onPointerLeave={event => hovered(false, event.pointerType)}
        onKey={onKey}
      >
        {ungrouped.map(item)}
        {groups.length > 0 && (
          <div className="select-groups">
            {groups.map(group => (
              <div key={group.name} role="group" aria-label={group.name}>
                <h4>{group.name}</h4>
                {group.options.map(item)}
              </div>
            ))}
          </div>
        )}
      </Floating>
    </>
  )
}
