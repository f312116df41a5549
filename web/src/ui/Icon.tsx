import type { LucideIcon } from 'lucide-react'

export type { LucideIcon }

interface Props {
  of: LucideIcon
  size?: 16 | 20
  className?: string
}

/** One stroke for every icon; it takes the colour of the text and is never read aloud. */
export function Icon({ of: Shape, size = 16, className }: Props) {
  return (
    <Shape
      size={size}
      strokeWidth={size === 16 ? 1.75 : 1.6}
      className={className}
      aria-hidden="true"
    />
  )
}
