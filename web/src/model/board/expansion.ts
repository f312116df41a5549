import { type Margins, maxMargin } from '../edits/expand-layout'
import type { Size } from '../geometry/box'
import { clamp } from '../limits'

/** Width by height; the first one takes away what was added. */
export const boardRatios: readonly { label: string; value?: number }[] = [
  { label: '原始比例' },
  { label: 'A3', value: 420 / 297 },
  ...['21:9', '1:1', '4:3', '3:2', '16:9', '3:4', '9:16'].map(label => {
    const [width, height] = label.split(':').map(Number)
    return { label, value: width / height }
  }),
]

/** Brings a picture to a ratio by what is added at its right or below it. */
export function expandTo({ width, height }: Size, ratio = width / height): Margins {
  const added = (length: number) => clamp(Math.round(length), 0, maxMargin)
  return {
    left: 0,
    top: 0,
    right: added(height * ratio - width),
    bottom: added(width / ratio - height),
  }
}
