import { useRef } from 'react'
import type { Size } from '../../model/geometry/box'
import { type CropHandle, cropHandles, moveFrame, resizeFrame } from '../../model/geometry/crop'
import type { Box } from '../../model/types'
import { handleStyle } from '../frame'
import './crop-frame.css'

interface Props {
  /** In pixels of the picture, as is `frame`. */
  picture: Size
  frame: Box
  ratio?: number
  onChange: (frame: Box) => void
}

/** The frame of a crop over a picture that fills the positioned element around it. */
export function CropFrame({ picture, frame, ratio, onChange }: Props) {
  const area = useRef<HTMLDivElement>(null)
  const drag = useRef<{ x: number; y: number; frame: Box; handle?: CropHandle } | null>(null)

  const press = (event: React.PointerEvent) => {
    if (event.button !== 0) return
    const { corner } = (event.target as HTMLElement).dataset
    event.currentTarget.setPointerCapture(event.pointerId)
    const handle = corner === undefined ? undefined : cropHandles[Number(corner)]
    drag.current = { x: event.clientX, y: event.clientY, frame, handle }
  }
  const move = ({ clientX, clientY }: React.PointerEvent) => {
    if (!drag.current || !area.current) return
    const { x, y, frame: start, handle } = drag.current
    const scale = picture.width / area.current.getBoundingClientRect().width
    const by = { x: (clientX - x) * scale, y: (clientY - y) * scale }
    onChange(
      handle ? resizeFrame(start, handle, by, picture, ratio) : moveFrame(start, by, picture),
    )
  }
  const release = () => {
    drag.current = null
  }

  const [left, right] = [frame.x, frame.x + frame.width].map(x => `${(x / picture.width) * 100}%`)
  const [top, bottom] = [frame.y, frame.y + frame.height].map(y => `${(y / picture.height) * 100}%`)
  const outline = '0 0, 100% 0, 100% 100%, 0 100%, 0 0'
  const hole = `${left} ${top}, ${right} ${top}, ${right} ${bottom}, ${left} ${bottom}, ${left} ${top}`
  return (
    <div ref={area} className="crop-area">
      <i style={{ clipPath: `polygon(evenodd, ${outline}, ${hole})` }} />
      <div
        className="crop-frame"
        style={{
          left,
          top,
          width: `${(frame.width / picture.width) * 100}%`,
          height: `${(frame.height / picture.height) * 100}%`,
        }}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={release}
        onPointerCancel={release}
      >
        {cropHandles.map((handle, i) => (
          <span
            key={`${handle.x} ${handle.y}`}
            className="frame-handle"
            data-corner={i}
            style={handleStyle(handle)}
          />
        ))}
        <output className="frame-label num">
          {frame.width} × {frame.height}
        </output>
      </div>
    </div>
  )
}
