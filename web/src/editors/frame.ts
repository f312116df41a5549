import type { CSSProperties } from 'react'
import type { CropHandle } from '../model/geometry/crop'
import './frame.css'

/** Where a side or corner of a frame is held; `frame-handle` is the class for it. */
export const handleStyle = ({ x, y }: CropHandle): CSSProperties => ({
  left: `${(x + 1) * 50}%`,
  top: `${(y + 1) * 50}%`,
  cursor: `${x === 0 ? 'ns' : y === 0 ? 'ew' : x === y ? 'nwse' : 'nesw'}-resize`,
})
