import type { EditAnnotation } from '../../model/edits/selection'
import type { Size } from '../../model/geometry/box'
import { clamp } from '../../model/limits'

interface Props {
  marks: readonly EditAnnotation[]
  picture: Size
  /** Of a small copy of the picture. */
  url: string
  current?: string
  onPick: (mark: EditAnnotation) => void
}

/** The marks of a picture with what is wished for at each. */
export function MarkList({ marks, picture, url, current, onPick }: Props) {
  return (
    <section className="room-list" aria-label="标记">
      <header>
        标记<span className="num">{marks.length}</span>
      </header>
      <ul>
        {marks.map(mark => (
          <li key={mark.id} data-current={mark.id === current || undefined}>
            <button
              type="button"
              className="selection"
              aria-label={`定位标记 ${mark.index}`}
              aria-pressed={mark.id === current}
              onClick={() => onPick(mark)}
            >
              <i style={{ backgroundImage: `url("${url}")`, ...surroundings(mark, picture) }} />
              <span className="clip">
                {mark.index} · {mark.note.trim() || '添加描述'}
              </span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}

/** Of the thumbnail. */
const [frameWidth, frameHeight] = [53, 40]
/** How much wider than the thumbnail the whole picture would be. */
const enlarged = 5

/** Brings a mark into the middle of its thumbnail, as far as the picture reaches. */
function surroundings({ x, y }: EditAnnotation, { width, height }: Size) {
  const wide = Math.max(frameWidth, (frameHeight * width) / height) * enlarged
  const high = (wide * height) / width
  const offset = (place: number, whole: number, frame: number) =>
    clamp(frame / 2 - place * whole, frame - whole, 0)
  const left = offset(x / width, wide, frameWidth)
  const top = offset(y / height, high, frameHeight)
  return { backgroundSize: `${wide}px ${high}px`, backgroundPosition: `${left}px ${top}px` }
}
