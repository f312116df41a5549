import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { Box } from '../model/types'
import { Slider } from './Slider'
import './wipe.css'

interface Props {
  first: ReactNode
  /** Where the first lies in the place of both, in parts of it; all of it when absent. */
  firstBox?: Box
  /** Lies over the first, to the right of the line. */
  second: ReactNode
  /** Only the line itself is taken hold of, for pictures that can be moved as well. */
  isMovable?: boolean
}

const partStyle = ({ x, y, width, height }: Box) => {
  const [left, top, across, down] = [x, y, width, height].map(part => `${part * 100}%`)
  return { left, top, width: across, height: down }
}

/** Two pictures in one place, parted by a line that can be moved. */
export function Wipe({ first, firstBox, second, isMovable }: Props) {
  const [percent, setPercent] = useState(50)
  const frame = useRef<HTMLDivElement>(null)
  useEffect(() => frame.current?.querySelector('input')?.focus(), [])
  return (
    <div ref={frame} className="wipe" data-movable={isMovable || undefined}>
      {firstBox ? <span style={partStyle(firstBox)}>{first}</span> : first}
      <div style={{ clipPath: `inset(0 0 0 ${percent}%)` }}>{second}</div>
      <Slider
        className="is-cover"
        label="划像对比位置"
        data-keeps-keys=""
        min={0}
        max={100}
        value={percent}
        onChange={setPercent}
      />
    </div>
  )
}
