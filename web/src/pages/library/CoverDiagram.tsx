import type { CoverDiagram as Diagram } from '../../model/document/cover'

/** Below this width a box has no room for readable words. */
const leastWidth = 72
/** For two lines of them. */
const leastHeight = 42
/** A cover without its border; its width is less where the window is narrow. */
const usualRoom = { width: 266, height: 322 }

interface Props {
  diagram: Diagram
  room?: { width: number; height: number }
}

export function CoverDiagram({ diagram: { frame, wires, nodes }, room = usualRoom }: Props) {
  const scale = Math.min(room.width / frame.width, room.height / frame.height)
  const isSmall = ({ box }: Diagram['nodes'][number]) => box.width * scale < leastWidth
  const percent = (part: number, whole: number) => `${(part / whole) * 100}%`
  return (
    <div className="diagram" data-light>
      <div
        style={{
          width: (room.height * frame.width) / frame.height,
          aspectRatio: `${frame.width} / ${frame.height}`,
        }}
      >
        <svg viewBox={`${frame.x} ${frame.y} ${frame.width} ${frame.height}`} aria-hidden="true">
          {wires.map(({ id, path }) => (
            <path key={id} d={path} />
          ))}
          {nodes.filter(isSmall).map(({ id, box, category }) => (
            <g key={id} className={`is-${category}`}>
              <rect x={box.x} y={box.y} width={box.width} height={box.height} />
              <circle cx={box.x + box.width / 2} cy={box.y + box.height / 2} r={box.height / 5} />
            </g>
          ))}
        </svg>
        {nodes
          .filter(node => !isSmall(node))
          .map(({ id, box, category, name, line }) => (
            <div
              key={id}
              className={`box is-${category}`}
              style={{
                left: percent(box.x - frame.x, frame.width),
                top: percent(box.y - frame.y, frame.height),
                width: percent(box.width, frame.width),
                height: percent(box.height, frame.height),
              }}
            >
              <i className="patch" />
              <span className="clip">{name}</span>
              {line && box.height * scale >= leastHeight && <small className="clip">{line}</small>}
            </div>
          ))}
      </div>
    </div>
  )
}
