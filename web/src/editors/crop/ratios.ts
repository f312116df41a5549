import type { Size } from '../../model/geometry/box'
import { ratios } from '../../model/media/aspects'

/** The shape a frame keeps: one of the list, or one of these two. */
export const original = 'original'
export const free = 'free'

export const ratioOptions = [
  { value: original, label: '原图比例' },
  { value: free, label: '自由' },
  ...ratios.map(({ id, label }) => ({ value: id, label })),
]

/** Width by height; undefined for a frame of any shape. */
export function ratioOf(id: string, isTurned: boolean, picture: Size): number | undefined {
  if (id === free) return undefined
  const ratio = ratios.find(item => item.id === id)?.value ?? picture.width / picture.height
  return isTurned ? 1 / ratio : ratio
}
