import { useId, useMemo } from 'react'
import { shownSelection } from '../../model/edits/local-image'
import type { ImageSelection, Stroke } from '../../model/edits/selection'
import { boxBetween } from '../../model/geometry/box'
import type { DataflowNode, Id } from '../../model/types'
import './selected.css'

/** Shows which part of a picture an edit is about: the rest lies in the shade. */
export function Selected({ node, assetId }: { node: DataflowNode; assetId: Id }) {
  const shown = useMemo(() => shownSelection(node, assetId), [node, assetId])
  const maskId = useId()
  if (!shown) return null
  const { width, height, selection } = shown
  const { tool, rect, strokes } = selection
  if (!rect && strokes.length === 0) return null
  const isRectangle = tool === 'rectangle' && rect !== null
  return (
    <svg className="selected-part" viewBox={`0 0 ${width} ${height}`} aria-hidden="true">
      <mask id={maskId}>
        <rect width={width} height={height} fill="#fff" />
        <Shapes selection={selection} />
      </mask>
      <rect width={width} height={height} mask={`url(#${maskId})`} />
      {isRectangle && <rect {...rect} className="outline" />}
    </svg>
  )
}

/** Black where it is selected. */
function Shapes({ selection: { tool, rect, strokes } }: { selection: ImageSelection }) {
  if (tool === 'rectangle' && rect) return <rect {...rect} />
  // biome-ignore lint/suspicious/noArrayIndexKey: strokes have no other name, and never change their order
  return strokes.map((stroke, i) => <Shape key={i} {...stroke} />)
}

function Shape({ width, shape, operation, points }: Stroke) {
  const ink = operation === 'subtract' ? '#fff' : '#000'
  const path = points.map(({ x, y }) => `${x} ${y}`).join('L')
  if (!shape) {
    return (
      <path
        d={`M${path}${points.length === 1 ? 'h0' : ''}`}
        fill="none"
        stroke={ink}
        strokeWidth={width}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    )
  }
  if (shape === 'lasso') return <path d={`M${path}Z`} fill={ink} />
  const box = boxBetween(points[0], points[points.length - 1])
  if (shape === 'rectangle') return <rect {...box} fill={ink} />
  const [rx, ry] = [box.width / 2, box.height / 2]
  return <ellipse cx={box.x + rx} cy={box.y + ry} rx={rx} ry={ry} fill={ink} />
}
