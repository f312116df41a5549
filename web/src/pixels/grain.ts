import type { Mask } from './mask'

/** Of the place that tells the grain, in pixels, and of the squares in it that tell whether it is calm. */
const side = 64
const square = 8
/** What lies around a pixel tells its colour without grain. */
const around = 16
/** The squares of a calm place differ by no more than this share of what their pixels do. */
const calm = 0.5
/** In levels. Less grain is not seen. */
const faintest = 1

/**
 * Where a picture shows nothing but its grain, as the index of the first pixel; only within `selected`, if that is given.
 * Undefined when there is detail everywhere. RGBA pixels.
 */
function findCalm(
  pixels: Uint8ClampedArray,
  { width, height }: Mask,
  selected?: Uint8Array,
): number | undefined {
  let [found, least]: [number | undefined, number] = [undefined, calm]
  for (let top = 0; top + side <= height; top += side / 2) {
    for (let left = 0; left + side <= width; left += side / 2) {
      const first = top * width + left
      const unrest = unrestAt(pixels, width, first, selected)
      if (unrest < least) [found, least] = [first, unrest]
    }
  }
  return found
}

/** How much squares differ, measured by how much the pixels in them do. */
function unrestAt(
  pixels: Uint8ClampedArray,
  width: number,
  first: number,
  selected?: Uint8Array,
): number {
  const count = square * square
  const squares = (side / square) ** 2
  let [sum, sumOfSquares, within] = [0, 0, 0]
  for (let top = 0; top < side; top += square) {
    for (let left = 0; left < side; left += square) {
      let [own, ownSquares] = [0, 0]
      for (let y = top; y < top + square; y++) {
        for (let x = left; x < left + square; x++) {
          const i = first + y * width + x
          if (selected?.[i] === 0) return Number.POSITIVE_INFINITY
          const green = pixels[i * 4 + 1]
          own += green
          ownSquares += green * green
        }
      }
      const mean = own / count
      sum += mean
      sumOfSquares += mean * mean
      within += ownSquares / count - mean * mean
    }
  }
  const between = sumOfSquares / squares - (sum / squares) ** 2
  return within > 0 ? (between * squares) / within : Number.POSITIVE_INFINITY
}

/** The grain at a calm place: by how much each pixel differs from what lies around it, in three channels. */
function grainAt(pixels: Uint8ClampedArray, width: number, first: number): Float32Array {
  const grain = new Float32Array(side * side * 3)
  for (let y = 0; y < side; y++) {
    for (let x = 0; x < side; x++) {
      const [top, left] = [y, x].map(at => Math.min(side - around, Math.max(0, at - around / 2)))
      for (let c = 0; c < 3; c++) {
        let sum = 0
        for (let v = top; v < top + around; v++) {
          for (let u = left; u < left + around; u++) sum += pixels[(first + v * width + u) * 4 + c]
        }
        const mean = sum / (around * around)
        grain[(y * side + x) * 3 + c] = pixels[(first + y * width + x) * 4 + c] - mean
      }
    }
  }
  return grain
}

const strengthOf = (grain: Float32Array) =>
  Math.sqrt(grain.reduce((sum, value) => sum + value * value, 0) / grain.length)

/** Four places within the grain, always the same for one part of a picture. */
function placesFor(part: number): number[] {
  let bits = part + 1
  return [0, 1, 2, 3].map(() => {
    bits = Math.imul(bits ^ (bits >>> 15), 0x2c1b3c6d)
    bits = Math.imul(bits ^ (bits >>> 12), 0x297a2d39)
    return (bits >>> 16) % side
  })
}

/**
 * Models paint without the grain of a camera, and a smooth spot in a grainy photo is seen at once. Gives what was painted the
 * grain of the source, as far as it has none. RGBA pixels.
 */
export function matchGrain(source: Uint8ClampedArray, edited: Uint8ClampedArray, mask: Mask): void {
  const place = findCalm(source, mask)
  if (place === undefined) return
  const { width, height, data } = mask
  const grain = grainAt(source, width, place)
  const wanted = strengthOf(grain)
  if (wanted < faintest) return
  const given = strengthOf(grainAt(edited, width, findCalm(edited, mask, data) ?? place))
  // It is laid over itself, each time at other places, so that nothing is seen to repeat.
  const share = Math.sqrt(Math.max(0, 1 - (given / wanted) ** 2) / 2)

  const part = side / 2
  for (let top = 0; top < height; top += part) {
    for (let left = 0; left < width; left += part) {
      const [a, b, c, d] = placesFor(top * width + left)
      for (let y = top; y < Math.min(height, top + part); y++) {
        const [row, other] = [((y + a) % side) * side, ((y + b) % side) * side]
        for (let x = left; x < Math.min(width, left + part); x++) {
          const i = y * width + x
          if (data[i] === 0) continue
          const [one, two] = [(row + ((x + c) % side)) * 3, (other + ((x + d) % side)) * 3]
          for (let k = 0; k < 3; k++) edited[i * 4 + k] += (grain[one + k] + grain[two + k]) * share
        }
      }
    }
  }
}
