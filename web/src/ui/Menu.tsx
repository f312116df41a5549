import { Check } from 'lucide-react'
import { type ReactNode, type RefObject, useId, useLayoutEffect, useRef, useState } from 'react'
import { classes } from './classes'
import { Floating } from './Floating'
import { Icon, type LucideIcon } from './Icon'
import { isComposing, moveByKey } from './keys'
import './menu.css'

export interface MenuEntry {
  label: string
  /** Says more while the mouse rests on it. */
  title?: string
  icon?: LucideIcon
  disabled?: boolean
  /** For what takes something away. */
  danger?: boolean
  /** For one of several choices: whether it is the current one. */
  checked?: boolean
  /** Begins a new section. */
  separated?: boolean
  onChoose: () => void
}

/** What the opening control must carry; spread it onto a `Button` or an `IconButton`. */
export interface MenuTrigger {
  ref: RefObject<HTMLButtonElement | null>
  'aria-haspopup': 'menu'
  'aria-expanded': boolean
  'aria-controls': string | undefined
  onClick: () => void
  onKeyDown: (event: React.KeyboardEvent) => void
}

interface Props {
  entries: MenuEntry[]
  label: string
  /** Opens beside the button instead of below or above it. */
  side?: 'left' | 'right'
  children: (trigger: MenuTrigger) => ReactNode
}

/** A button that opens a short list of actions. */
export function Menu({ entries, label, side, children }: Props) {
  // The entry that has the focus at first; -1 is the last one.
  const [open, setOpen] = useState<{ at: number } | null>(null)
  const button = useRef<HTMLButtonElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const id = useId()

  useLayoutEffect(() => {
    if (open) enabledItems(list.current).at(open.at)?.focus()
  }, [open])

  const close = (refocus: boolean) => {
    setOpen(null)
    if (refocus) button.current?.focus()
  }

  const onKey = (event: KeyboardEvent) => {
    if (isComposing(event)) return
    if (event.key === 'Tab') {
      if (open) close(true)
      return
    }
    const items = enabledItems(list.current)
    const focused = items.indexOf(document.activeElement as HTMLButtonElement)
    const target = moveByKey(event.key, focused, items.length)
    if (open && target !== null) items[target].focus()
    else if (!open && event.key === 'ArrowDown') setOpen({ at: 0 })
    else if (!open && event.key === 'ArrowUp') setOpen({ at: -1 })
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      {children({
        ref: button,
        'aria-haspopup': 'menu',
        'aria-expanded': open !== null,
        'aria-controls': open ? id : undefined,
        onClick: () => setOpen(open ? null : { at: 0 }),
        onKeyDown: event => onKey(event.nativeEvent),
      })}
      <Floating
        ref={list}
        id={id}
        role="menu"
        aria-label={label}
        className="menu"
        open={open !== null}
        anchor={button}
        onClose={() => close(false)}
        minWidth={156}
        alignEnd
        side={side}
        onKey={onKey}
      >
        {entries.map(entry => (
          <button
            key={entry.label}
            type="button"
            {...(entry.checked === undefined
              ? { role: 'menuitem' }
              : { role: 'menuitemradio', 'aria-checked': entry.checked })}
            tabIndex={-1}
            title={entry.title}
            disabled={entry.disabled}
            className={classes(entry.danger && 'is-danger', entry.separated && 'is-separated')}
            onClick={({ detail }) => {
              // After a click the next space would open it again.
              close(detail === 0)
              entry.onChoose()
            }}
          >
            {entry.icon && <Icon of={entry.icon} />}
            {entry.label}
            {entry.checked && <Icon of={Check} className="menu-check" />}
          </button>
        ))}
      </Floating>
    </>
  )
}

function enabledItems(list: HTMLElement | null): HTMLButtonElement[] {
  return [...(list?.querySelectorAll<HTMLButtonElement>('[role^="menuitem"]:enabled') ?? [])]
}
