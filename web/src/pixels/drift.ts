import { type Mask, selectedBox } from './mask'

/** In levels. Whoever differs by more was told to, or has painted something else. */
const largestDrift = 16
const fewestPixels = 256

function median(counts: Uint32Array, total: number): number {
  let sum = 0
  return counts.findIndex(count => {
    sum += count
    return sum * 2 >= total
  })
}

/**
 * Models paint all of a picture anew and miss its colours by a few levels, which shows around a part that is put back into
 * the source. Takes that off the selected part of the edited picture; what lies around it, and was to stay as it is, tells
 * how much it is. RGBA pixels.
 */
export function removeDrift(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  { width, height, data }: Mask,
): void {
  const box = selectedBox({ width, height, data })
  if (!box) return
  const margin = Math.max(16, Math.ceil(Math.max(box.width, box.height) / 4))
  const [left, right] = [Math.max(0, box.x - margin), Math.min(width, box.x + box.width + margin)]
  const [top, bottom] = [Math.max(0, box.y - margin), Math.min(height, box.y + box.height + margin)]

  const differences = [0, 1, 2].map(() => new Uint32Array(511))
  let total = 0
  for (let y = top; y < bottom; y++) {
    for (let i = y * width + left; i < y * width + right; i++) {
      const at = i * 4
      if (data[i] > 0 || source[at + 3] < 255 || edited[at + 3] < 255) continue
      total++
      for (let c = 0; c < 3; c++) differences[c][255 + edited[at + c] - source[at + c]]++
    }
  }
  const drift = differences.map(counts => median(counts, total) - 255)
  if (total < fewestPixels || drift.some(levels => Math.abs(levels) > largestDrift)) return
  for (let i = box.y * width; i < (box.y + box.height) * width; i++) {
    if (data[i] > 0) for (let c = 0; c < 3; c++) edited[i * 4 + c] -= drift[c]
  }
}
