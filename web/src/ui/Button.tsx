import { LoaderCircle } from 'lucide-react'
import type { ButtonHTMLAttributes } from 'react'
import './button.css'
import { classes } from './classes'
import { Icon, type LucideIcon } from './Icon'
import { Link, type LinkProps } from './Link'

/** `seal` is the one next act of a view, `outline` the second choice, `word` everything else. */
export type ButtonKind = 'seal' | 'outline' | 'word'

interface Look {
  kind?: ButtonKind
  icon?: LucideIcon
}

interface ButtonProps extends Look, ButtonHTMLAttributes<HTMLButtonElement> {
  /** Shows a turning icon and takes no clicks, but keeps the focus and its text. */
  busy?: boolean
  /** Takes no clicks and looks as ever; see `useIsFresh`. */
  held?: boolean
}

export function Button(props: ButtonProps) {
  const { kind = 'word', icon, busy, held, className, children, ...rest } = props
  return (
    <button
      type="button"
      className={classes('btn', `is-${kind}`, className)}
      {...rest}
      {...((busy || held) && {
        'aria-busy': busy,
        'aria-disabled': true,
        type: 'button',
        onClick: undefined,
      })}
    >
      {busy ? <Icon of={LoaderCircle} className="spin" /> : icon && <Icon of={icon} />}
      {children}
    </button>
  )
}

/** A link that looks like a button. */
export function ButtonLink({
  kind = 'word',
  icon,
  className,
  children,
  ...rest
}: Look & LinkProps) {
  return (
    <Link className={classes('btn', `is-${kind}`, className)} {...rest}>
      {icon && <Icon of={icon} />}
      {children}
    </Link>
  )
}

interface IconButtonProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'children'> {
  icon: LucideIcon
  /** Read aloud, and shown as tooltip unless `title` says more. */
  label: string
  size?: 16 | 20
  /** Turns, and takes no clicks. */
  busy?: boolean
  /** Takes no clicks and looks as ever; see `useIsFresh`. */
  held?: boolean
}

export function IconButton(props: IconButtonProps) {
  const { icon, label, size, busy, held, className, ...rest } = props
  return (
    <button
      type="button"
      className={classes('tool', className)}
      aria-label={label}
      title={label}
      {...rest}
      {...((busy || held) && { 'aria-busy': busy, 'aria-disabled': true, onClick: undefined })}
    >
      <Icon of={busy ? LoaderCircle : icon} size={size} className={busy ? 'spin' : undefined} />
    </button>
  )
}

interface TileProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'children'> {
  icon: LucideIcon
  label: string
}

/** A tool of a bar at the side of a stage. */
export function Tile({ icon, label, className, ...rest }: TileProps) {
  return (
    <button type="button" className={classes('tile', className)} {...rest}>
      <Icon of={icon} size={20} />
      {label}
    </button>
  )
}
