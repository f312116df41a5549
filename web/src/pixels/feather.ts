import { clamp } from '../model/limits'
import { type Mask, selectedBox } from './mask'

/**
 * The mask with edges that fade inwards, over a share of its shorter side. Only the box around what is selected is
 * worked on.
 */
export function featherMask(mask: Mask, percent: number): Mask {
  const box = selectedBox(mask)
  const reach = box ? (Math.min(box.width, box.height) * clamp(percent, 0, 25)) / 100 : 0
  if (!box || reach <= 0) return mask

  const { width, height } = mask
  const feathered = { ...mask, data: mask.data.slice() }
  // Steps to the nearest edge, in halves: the edge of the picture is half a pixel away, not one.
  const steps = new Uint16Array(box.width * box.height)
  const next = (isAtPictureEdge: boolean, isAtBoxEdge: boolean, neighbour: number) =>
    isAtPictureEdge ? 1 : isAtBoxEdge ? 2 : steps[neighbour] + 2

  for (let y = 0, i = 0; y < box.height; y++) {
    const row = (box.y + y) * width + box.x
    for (let x = 0; x < box.width; x++, i++) {
      if (mask.data[row + x] === 0) continue
      steps[i] = Math.min(
        next(box.x + x === 0, x === 0, i - 1),
        next(box.y + y === 0, y === 0, i - box.width),
      )
    }
  }
  for (let y = box.height - 1, i = steps.length - 1; y >= 0; y--) {
    const row = (box.y + y) * width + box.x
    for (let x = box.width - 1; x >= 0; x--, i--) {
      if (steps[i] === 0) continue
      steps[i] = Math.min(
        steps[i],
        next(box.x + x === width - 1, x === box.width - 1, i + 1),
        next(box.y + y === height - 1, y === box.height - 1, i + box.width),
      )
      const t = Math.min(1, steps[i] / 2 / reach)
      feathered.data[row + x] = Math.round(mask.data[row + x] * t * t * (3 - 2 * t))
    }
  }
  return feathered
}

/** RGBA pixels that show where a selection fades. */
export function featherPreview(mask: Mask, feathered: Mask): Uint8ClampedArray<ArrayBuffer> {
  const pixels = new Uint8ClampedArray(mask.data.length * 4)
  for (let i = 0; i < mask.data.length; i++) {
    if (feathered.data[i] < mask.data[i]) pixels.set([16, 163, 131, 110], i * 4)
  }
  return pixels
}
