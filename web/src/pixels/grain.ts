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
/** Grain is made for a square of so many pixels and repeated beyond it. */
const sheet = 512

interface Grain {
  /** How far pixels are from their colour, by channel, in levels. */
  strengths: number[]
  /** How much neighbours, and the channels of one pixel, are off together, from 0 to 1. */
  ofNeighbours: number
  ofChannels: number
}

/** How much the squares of a place differ, and the pixels within them; and how far it is from pure black or white. */
interface Unrest {
  between: number
  within: number
  room: number
}

/**
 * The place that `rate` gives the least, below `limit`, as the index of its first pixel; only within `selected`, if that is
 * given. RGBA pixels.
 */
function findPlace(
  pixels: Uint8ClampedArray,
  { width, height }: Mask,
  rate: (unrest: Unrest) => number,
  limit: number,
  selected?: Uint8Array,
): number | undefined {
  let [found, least]: [number | undefined, number] = [undefined, limit]
  for (let top = 0; top + side <= height; top += side / 2) {
    for (let left = 0; left + side <= width; left += side / 2) {
      const first = top * width + left
      const unrest = unrestAt(pixels, width, first, selected)
      const rating = unrest ? rate(unrest) : limit
      if (rating < least) [found, least] = [first, rating]
    }
  }
  return found
}

function unrestAt(
  pixels: Uint8ClampedArray,
  width: number,
  first: number,
  selected?: Uint8Array,
): Unrest | undefined {
  const count = square * square
  const squares = (side / square) ** 2
  let [sum, sumOfSquares, within] = [0, 0, 0]
  for (let top = 0; top < side; top += square) {
    for (let left = 0; left < side; left += square) {
      let [own, ownSquares] = [0, 0]
      for (let y = top; y < top + square; y++) {
        for (let x = left; x < left + square; x++) {
          const i = first + y * width + x
          if (selected?.[i] === 0) return undefined
          const green = pixels[i * 4 + 1]
          own += green
          ownSquares += green * green
        }
      }
      const mean = own / count
      sum += mean
      sumOfSquares += mean * mean
      within += (ownSquares / count - mean * mean) / squares
    }
  }
  const level = sum / squares
  const room = Math.min(level, 255 - level)
  return { between: sumOfSquares / squares - level ** 2, within, room }
}

/** By how much the pixels of a calm place differ from what lies around them, by channel. */
function differences(pixels: Uint8ClampedArray, width: number, first: number): Float32Array[] {
  return [0, 1, 2].map(channel => {
    const levelAt = (x: number, y: number) => pixels[(first + y * width + x) * 4 + channel]
    return Float32Array.from({ length: side * side }, (_, i) => {
      const [x, y] = [i % side, Math.floor(i / side)]
      const [left, top] = [x, y].map(at => Math.min(side - around, Math.max(0, at - around / 2)))
      let sum = 0
      for (let v = top; v < top + around; v++) {
        for (let u = left; u < left + around; u++) sum += levelAt(u, v)
      }
      return levelAt(x, y) - sum / (around * around)
    })
  })
}

function measureGrain(pixels: Uint8ClampedArray, width: number, place: number): Grain {
  const channels = differences(pixels, width, place)
  const together = (a: Float32Array, b: Float32Array, steps = 0) => {
    let sum = 0
    for (let i = steps; i < a.length; i++) sum += a[i] * b[i - steps]
    return sum / (a.length - steps)
  }
  const [red, green, blue] = channels
  const variance = together(green, green) || 1
  const strengths = channels.map(each => Math.sqrt(together(each, each)))
  const crossed = (together(red, green) + together(green, blue)) / 2
  return {
    strengths,
    ofNeighbours: (together(green, green, 1) + together(green, green, side)) / 2 / variance,
    ofChannels: crossed / variance,
  }
}

/** Chance with neighbours that hang together, on a sheet whose edges fit each other; 1 strong. */
function makeSheet(random: () => number, ofNeighbours: number): Float32Array {
  // Bells of this width, one for each pixel, give neighbours that much in common.
  const width = 1 / (2 * Math.sqrt(-Math.log(Math.min(0.9, Math.max(0.02, ofNeighbours)))))
  const bell = [-3, -2, -1, 0, 1, 2, 3].map(at => Math.exp((-at * at) / (2 * width * width)))
  const norm = Math.sqrt(bell.reduce((sum, value) => sum + value * value, 0))
  const spread = (values: Float32Array, step: number) =>
    values.map((_, i) => {
      const along = Math.floor(i / step) % sheet
      const start = i - along * step
      return bell.reduce((sum, value, at) => {
        const from = start + ((along + at - 3 + sheet) % sheet) * step
        return sum + (values[from] * value) / norm
      }, 0)
    })
  // Nearly as in nature, where small differences are more frequent.
  const chance = () => (random() + random() + random() + random() - 2) * Math.sqrt(3)
  return spread(spread(Float32Array.from({ length: sheet * sheet }, chance), 1), sheet)
}

/**
 * Models paint without the grain of a camera, and a smooth spot in a grainy photo is seen at once. Gives what was painted grain
 * like that of the source, as far as it has none. RGBA pixels.
 */
export function matchGrain(source: Uint8ClampedArray, edited: Uint8ClampedArray, mask: Mask): void {
  const { width, data } = mask
  // All that a calm place shows is its grain.
  const place = findPlace(
    source,
    mask,
    ({ between, within }) => (within > 0 ? between / within : calm),
    calm,
  )
  if (place === undefined) return
  const { strengths, ofNeighbours, ofChannels } = measureGrain(source, width, place)
  // No place can have less than there is everywhere, but for pure white and black, which never have any.
  const everywhere = Number.POSITIVE_INFINITY
  const rate = ({ within, room }: Unrest) => (room > 2 * strengths[1] ? within : everywhere)
  const smoothest = findPlace(edited, mask, rate, everywhere, data)
  const given = measureGrain(edited, width, smoothest ?? place)
  const missing = strengths.map((strength, c) =>
    Math.sqrt(Math.max(0, strength ** 2 - given.strengths[c] ** 2)),
  )
  if (Math.max(...missing) < faintest) return

  // The same each time, as is what is made of it.
  let bits = 1
  const random = () => {
    bits ^= bits << 13
    bits ^= bits >>> 17
    bits ^= bits << 5
    return (bits >>> 0) / 2 ** 32
  }
  const [common, ...own] = [0, 1, 2, 3].map(() => makeSheet(random, ofNeighbours))
  const shared = Math.sqrt(Math.min(1, Math.max(0, ofChannels)))
  const apart = Math.sqrt(1 - shared * shared)
  for (let i = 0; i < data.length; i++) {
    if (data[i] === 0) continue
    const at = (Math.floor(i / width) % sheet) * sheet + ((i % width) % sheet)
    for (let c = 0; c < 3; c++) {
      const level = edited[i * 4 + c]
      // White and black are pure in photos, too.
      const strength = Math.min(missing[c], Math.min(level, 255 - level) / 3)
      edited[i * 4 + c] = level + strength * (common[at] * shared + own[c][at] * apart)
    }
  }
}
