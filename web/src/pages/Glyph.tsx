import { Server } from 'lucide-react'
import { Icon } from '../ui/Icon'

/** The sign of a provider or model: the first letter of its name, or a general one. */
export function Glyph({ name }: { name?: string }) {
  return (
    <span className="glyph" aria-hidden="true">
      {name ? name[0] : <Icon of={Server} />}
    </span>
  )
}
