import type { Direction } from '../../canvas/open'
import type { Box, Id } from '../../model/types'
import { Picture } from '../Picture'

interface Props {
  /** The current one first. */
  pictures: readonly Id[]
  box: Box
  spread?: Direction
  onPick: (assetId: Id) => void
}

/** How a picture of an open stack lies: turned a little more, and further away, than the one before. */
function place(at: number, count: number, width: number, direction: Direction) {
  const last = Math.max(1, count - 1)
  const angle = (at / last - 0.5) * 16
  const spacing = Math.max(32, Math.min(0.33 * width, 320 / last))
  const x = direction * at * spacing
  const y = Math.abs(angle) * 1.3 - 16
  return `translate(${x}px, ${y}px) rotate(${direction * angle}deg)`
}

/** The other pictures of a card: two below the current one, or all side by side. */
export function Stack({ pictures, box, spread, onPick }: Props) {
  if (!spread) {
    return pictures.slice(1, 3).map(assetId => (
      <span key={assetId} className="beneath">
        <Picture assetId={assetId} box={box} alt="" />
      </span>
    ))
  }
  return pictures.map((assetId, at) => (
    // Arrow keys step through the pictures as well.
    <span
      key={assetId}
      className="spread"
      data-lift={assetId}
      style={{
        zIndex: pictures.length - at,
        transform: place(at, pictures.length, box.width, spread),
        transitionDelay: `calc(var(--motion-view) * ${Math.min(5, at) * 0.1})`,
      }}
      onClick={() => at > 0 && onPick(assetId)}
    >
      <Picture assetId={assetId} box={box} alt={`第 ${at + 1} 张`} />
    </span>
  ))
}
