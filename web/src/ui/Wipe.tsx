import { type ReactNode, useEffect, useRef, useState } from 'react'
import { Slider } from './Slider'
import './wipe.css'

interface Props {
  first: ReactNode
  /** Lies over the first, to the right of the line. */
  second: ReactNode
  /** Only the line itself is taken hold of, for pictures that can be moved as well. */
  isMovable?: boolean
}

/** Two pictures in one place, parted by a line that can be moved. */
export function Wipe({ first, second, isMovable }: Props) {
  const [percent, setPercent] = useState(50)
  const frame = useRef<HTMLDivElement>(null)
  useEffect(() => frame.current?.querySelector('input')?.focus(), [])
  return (
    <div ref={frame} className="wipe" data-movable={isMovable || undefined}>
      {first}
      <div style={{ clipPath: `inset(0 0 0 ${percent}%)` }}>{second}</div>
      <Slider
        className="is-cover"
        label="划像对比位置"
        min={0}
        max={100}
        value={percent}
        onChange={setPercent}
      />
    </div>
  )
}
