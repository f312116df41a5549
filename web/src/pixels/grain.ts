import type { Mask } from './mask'

/** Places are so wide and high, in pixels. Calm ones tell the grain, all others their texture, too. */
const side = 8

/** How far neighbours are apart in calm places, by channel. Of the selected pixels, or of the others. */
function grainOf(pixels: Uint8ClampedArray, mask: Mask, ofSelected: boolean): number[] | undefined {
  const { width, height, data } = mask
  const found: number[][] = [[], [], []]
  for (let top = 1; top + side < height; top += side * 3) {
    for (let left = 1; left + side < width; left += side * 3) {
      if (data[top * width + left] > 0 !== ofSelected) continue
      if (data[(top + side) * width + left + side] > 0 !== ofSelected) continue
      const sums = [0, 0, 0]
      for (let y = top; y < top + side; y++) {
        for (let x = left; x < left + side; x++) {
          const at = (y * width + x) * 4
          for (let c = 0; c < 3; c++) {
            const i = at + c
            const rest =
              4 * pixels[i] -
              pixels[i - 4] -
              pixels[i + 4] -
              pixels[i - width * 4] -
              pixels[i + width * 4]
            sums[c] += rest * rest
          }
        }
      }
      sums.forEach((sum, c) => void found[c].push(sum / (side * side * 20)))
    }
  }
  if (found[0].length < 16) return undefined
  return found.map(each => each.sort((a, b) => a - b)[Math.floor(each.length / 4)])
}

/** Models paint without the grain of the camera, which shows as a smooth spot. Gives it to what was painted. */
export function matchGrain(source: Uint8ClampedArray, edited: Uint8ClampedArray, mask: Mask): void {
  const wanted = grainOf(source, mask, false)
  const given = grainOf(edited, mask, true)
  if (!wanted || !given) return
  const missing = wanted.map((variance, c) => Math.sqrt(Math.max(0, variance - given[c])))
  if (Math.max(...missing) < 0.7) return
  let random = 1
  const next = () => {
    random = (Math.imul(random, 1664525) + 1013904223) | 0
    return (random >>> 8) / 0x1000000
  }
  // Nearly normal, and mostly the same in all channels.
  const normal = () => (next() + next() + next() + next() - 2) * Math.sqrt(3)
  for (let i = 0; i < mask.data.length; i++) {
    if (mask.data[i] === 0) continue
    const common = normal() * 0.88
    for (let c = 0; c < 3; c++) edited[i * 4 + c] += (common + normal() * 0.47) * missing[c]
  }
}
