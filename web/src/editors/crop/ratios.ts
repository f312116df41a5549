import type { Size } from '../../model/geometry/box'
import { ratios } from '../../model/media/aspects'

/** The shape that a frame keeps. */
export interface FrameShape {
  /** One of the list, or one of these two. */
  id: string
  isTurned: boolean
}

export const original = 'original'
export const free = 'free'

export const ratioOptions = [
  { value: original, label: '原图比例' },
  { value: free, label: '自由' },
  ...ratios.map(({ id, label }) => ({ value: id, label })),
]

/** The shape in which a frame was drawn. */
export function shapeOf({ width, height }: Size): FrameShape {
  const isDrawnIn = (ratio: number) => Math.abs(width - height * ratio) <= (1 + ratio) / 2
  const shape = ratios.find(({ value }) => isDrawnIn(value) || isDrawnIn(1 / value))
  return shape ? { id: shape.id, isTurned: !isDrawnIn(shape.value) } : { id: free, isTurned: false }
}

/** Width by height; undefined for a frame of any shape. */
export function ratioOf(id: string, isTurned: boolean, picture: Size): number | undefined {
  if (id === free) return undefined
  const ratio = ratios.find(item => item.id === id)?.value ?? picture.width / picture.height
  return isTurned ? 1 / ratio : ratio
}
