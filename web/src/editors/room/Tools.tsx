import type { ReactNode } from 'react'
import { Tile } from '../../ui/Button'
import type { LucideIcon } from '../../ui/Icon'

interface Props<Id extends string> {
  label: string
  tools: readonly { id: Id; label: string; icon: LucideIcon; title?: string }[]
  current: Id
  onPick: (tool: Id) => void
  /** Below the tools. */
  children?: ReactNode
}

/** The tools of a room, one of them in the hand. */
export function Tools<Id extends string>({ label, tools, current, onPick, children }: Props<Id>) {
  return (
    <div className="bar room-tools" role="toolbar" aria-label={label}>
      {tools.map(({ id, ...tool }) => (
        <Tile key={id} {...tool} aria-pressed={id === current} onClick={() => onPick(id)} />
      ))}
      {children}
    </div>
  )
}
