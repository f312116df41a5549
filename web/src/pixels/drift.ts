import { type Mask, selectedBox, surroundings } from './mask'

/** In levels. Whoever differs by more was told to, or has painted something else. */
const largestDrift = 16
const fewestPixels = 256
/** A drift is the same nearly everywhere: in this share of all places, give or take so many levels. */
const commonShare = 0.75
const tolerance = 4
/** Places are so wide and high, in pixels, that their grain counts for nothing. */
const placeSide = 8

function median(counts: Uint32Array, total: number): number {
  let sum = 0
  return counts.findIndex(count => {
    sum += count
    return sum * 2 >= total
  })
}

/**
 * Models paint all of a picture anew and miss its colours by a few levels, which shows around a part that is put back into
 * the source. By how much, tell the pixels around the selection, which were to stay as they are. RGBA pixels.
 */
function findDrift(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  mask: Mask,
): { drift: number[]; isCommon: boolean } | undefined {
  const selected = selectedBox(mask)
  if (!selected) return undefined
  const { x: left, y: top, width, height } = surroundings(mask, selected, 16)
  const counts = [0, 1, 2].map(() => new Uint32Array(511))
  let total = 0
  const across = Math.ceil(width / placeSide)
  /** Of each place: how many pixels count, and their differences added up. */
  const places = new Int32Array(across * Math.ceil(height / placeSide) * 4)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const i = (top + y) * mask.width + left + x
      const at = i * 4
      if (mask.data[i] > 0 || source[at + 3] < 255 || edited[at + 3] < 255) continue
      const place = (Math.floor(y / placeSide) * across + Math.floor(x / placeSide)) * 4
      total++
      places[place + 3]++
      for (let c = 0; c < 3; c++) {
        const difference = edited[at + c] - source[at + c]
        counts[c][255 + difference]++
        places[place + c] += difference
      }
    }
  }
  const drift = counts.map(each => median(each, total) - 255)
  if (total < fewestPixels || drift.some(levels => Math.abs(levels) > largestDrift))
    return undefined
  let alike = 0
  for (let place = 0; place < places.length; place += 4) {
    const pixels = places[place + 3]
    const isAlike = drift.every(
      (levels, c) => Math.abs(places[place + c] - levels * pixels) <= tolerance * pixels,
    )
    if (isAlike) alike += pixels
  }
  return { drift, isCommon: alike >= total * commonShare }
}

/**
 * Takes the drift off the selected part of the edited picture. An edited region is all new, and other colours may have been
 * asked for. There the mask is its inside, and `kept` says how much of the drift stays where: all of it in the middle. One
 * that isn't the same all along the edge belongs to the edit.
 */
export function removeDrift(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  mask: Mask,
  kept?: Mask,
): void {
  const found = findDrift(source, edited, mask)
  if (!found || (kept && !found.isCommon)) return
  for (let i = 0; i < mask.data.length; i++) {
    const share = kept ? 1 - kept.data[i] / 255 : 1
    for (let c = 0; c < 3; c++) edited[i * 4 + c] -= found.drift[c] * share
  }
}
