import type { Size } from '../model/geometry/box'
import type { Box } from '../model/types'

/** How strongly each pixel of a picture is selected, 0 to 255, row by row. */
export interface Mask extends Size {
  data: Uint8Array
}

export type Colour = readonly [red: number, green: number, blue: number]

export const emptyMask = ({ width, height }: Size): Mask => ({
  width,
  height,
  data: new Uint8Array(width * height),
})

/** Reads a mask from one channel of RGBA pixels: red of a stored mask, alpha of a drawn one. */
export function readMask(pixels: Uint8ClampedArray, size: Size, channel: 'red' | 'alpha'): Mask {
  const mask = emptyMask(size)
  if (pixels.length !== mask.data.length * 4) throw new Error('选区尺寸无效')
  const offset = channel === 'red' ? 0 : 3
  for (let i = 0; i < mask.data.length; i++) mask.data[i] = pixels[i * 4 + offset]
  return mask
}

/** The smallest box around all that is selected; undefined when nothing is. */
export function selectedBox({ width, data }: Mask): Box | undefined {
  // Plain loops take a tenth of the time of `findIndex`, which counts with large pictures.
  let [first, last] = [0, data.length - 1]
  while (first <= last && data[first] === 0) first++
  if (first > last) return undefined
  while (data[last] === 0) last--
  const [top, bottom] = [Math.floor(first / width), Math.floor(last / width)]
  let left = width
  let right = 0
  for (let y = top; y <= bottom; y++) {
    const row = y * width
    for (let x = 0; x < left; x++) if (data[row + x] > 0) left = x
    for (let x = width - 1; x > right; x--) if (data[row + x] > 0) right = x
  }
  return { x: left, y: top, width: Math.max(left, right) - left + 1, height: bottom - top + 1 }
}

/** What of a mask lies in a box. */
export function cutMask({ width, data }: Mask, box: Box): Mask {
  const part = emptyMask(box)
  for (let y = 0; y < box.height; y++) {
    const from = (box.y + y) * width + box.x
    part.data.set(data.subarray(from, from + box.width), y * box.width)
  }
  return part
}

/** The box with what lies around it in the picture: a quarter of its longer side, at least `least`. */
export function surroundings({ width, height }: Size, box: Box, least: number): Box {
  const margin = Math.max(least, Math.ceil(Math.max(box.width, box.height) / 4))
  const [x, y] = [Math.max(0, box.x - margin), Math.max(0, box.y - margin)]
  return {
    x,
    y,
    width: Math.min(width, box.x + box.width + margin) - x,
    height: Math.min(height, box.y + box.height + margin) - y,
  }
}

/** Joins another mask of the same size, or takes it away. */
export function combineMasks(mask: Mask, other: Mask, operation: 'add' | 'subtract' = 'add'): Mask {
  const data = mask.data.slice()
  for (let i = 0; i < data.length; i++) {
    const strength = other.data[i]
    if (strength === 0) continue
    data[i] = operation === 'add' ? Math.max(data[i], strength) : Math.min(data[i], 255 - strength)
  }
  return { ...mask, data }
}

/** The same mask for another size of its picture. */
export function resizeMask(mask: Mask, size: Size): Mask {
  if (size.width === mask.width && size.height === mask.height) return mask
  const across = samples(mask.width, size.width)
  const down = samples(mask.height, size.height)
  const resized = emptyMask(size)
  const { data } = mask
  let i = 0
  for (const [top, bottom, low] of down) {
    const [above, below] = [top * mask.width, bottom * mask.width]
    for (const [left, right, share] of across) {
      const upper = data[above + left] * (1 - share) + data[above + right] * share
      const lower = data[below + left] * (1 - share) + data[below + right] * share
      resized.data[i++] = Math.round(upper * (1 - low) + lower * low)
    }
  }
  return resized
}

/** For each new pixel the two old ones around its middle, and the share of the second. */
function samples(from: number, to: number): [number, number, number][] {
  return Array.from({ length: to }, (_, i) => {
    const middle = Math.min(from - 1, Math.max(0, ((i + 0.5) * from) / to - 0.5))
    const first = Math.floor(middle)
    return [first, Math.min(from - 1, first + 1), middle - first]
  })
}

/** RGBA pixels. `colourOf` is asked once for each strength, because a picture has millions of pixels. */
function paint(
  { data }: Mask,
  colourOf: (strength: number) => [...Colour, alpha: number],
): Uint8ClampedArray<ArrayBuffer> {
  const strengths = Array.from({ length: 256 }, (_, strength) => strength)
  const colours = new Uint32Array(Uint8ClampedArray.from(strengths.flatMap(colourOf)).buffer)
  const pixels = new Uint32Array(data.length)
  for (let i = 0; i < data.length; i++) pixels[i] = colours[data[i]]
  return new Uint8ClampedArray(pixels.buffer)
}

/** RGBA pixels of one colour that are as opaque as the mask is strong, or as it is weak. */
export function tint(
  mask: Mask,
  colour: Colour,
  { opacity = 1, isInverted = false }: { opacity?: number; isInverted?: boolean } = {},
): Uint8ClampedArray<ArrayBuffer> {
  return paint(mask, strength => [...colour, (isInverted ? 255 - strength : strength) * opacity])
}

/** The mask as it is stored: white where it is selected, black elsewhere, opaque throughout. */
export const greyPixels = (mask: Mask): Uint8ClampedArray<ArrayBuffer> =>
  paint(mask, strength => [strength, strength, strength, 255])
