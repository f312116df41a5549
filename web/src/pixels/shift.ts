import type { Box, Point } from '../model/types'
import { type Mask, selectedBox, surroundings } from './mask'

/**
 * Models paint a picture a little beside its place, by 1 or 2 of their own pixels. Where a part of it is put back into the
 * source, lines would break at its border. The server finds where enlarged pictures lie by the same rule
 * (`retouch/registration.h`): pictures are compared by how their brightness goes up and down together.
 */

/** In pixels of the model. */
const reach = 8
const finestStep = 0.25
const leastScore = 0.6
/** Of brightness; less is grain. */
const leastVariance = 4
const fewestSamples = 256
const maxSamples = 30_000
/** Moving a picture must be worth it: of what didn't fit, at least this share does then. */
const worthwhile = 0.3
/** How much better a move has to fit for each pixel that it is longer: along a straight line all fit. */
const priceOfLength = 0.03

/** The brightness of a part of two pictures, a cell for each pixel of the model: there grain counts for little. */
interface Planes {
  width: number
  height: number
  source: Float32Array
  edited: Float32Array
  /** Cells in which nothing is selected. */
  known: Uint8Array
}

function readPlanes(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  mask: Mask,
  box: Box,
  cell: number,
): Planes {
  const [width, height] = [Math.floor(box.width / cell), Math.floor(box.height / cell)]
  const made = () => new Float32Array(width * height)
  const planes = {
    width,
    height,
    source: made(),
    edited: made(),
    known: new Uint8Array(width * height),
  }
  planes.known.fill(1)
  const share = 1 / (cell * cell)
  const brightness = (pixels: Uint8ClampedArray, at: number) =>
    (0.299 * pixels[at] + 0.587 * pixels[at + 1] + 0.114 * pixels[at + 2]) * share
  for (let y = 0; y < height * cell; y++) {
    const row = Math.floor(y / cell) * width
    let i = (box.y + y) * mask.width + box.x
    for (let x = 0; x < width * cell; x++, i++) {
      const to = row + Math.floor(x / cell)
      planes.source[to] += brightness(source, i * 4)
      planes.edited[to] += brightness(edited, i * 4)
      if (mask.data[i] > 0 || source[i * 4 + 3] < 255 || edited[i * 4 + 3] < 255)
        planes.known[to] = 0
    }
  }
  return planes
}

/** The cells that are compared, evenly spread. Each has a counterpart wherever the picture may lie. */
function chooseSamples({ width, height, known }: Planes): Int32Array {
  const samples: number[] = []
  const step = Math.max(1, Math.floor(Math.sqrt((width * height) / maxSamples)))
  const margin = reach + 2
  for (let y = margin; y < height - margin; y += step) {
    for (let x = margin; x < width - margin; x += step) {
      if (known[y * width + x]) samples.push(y * width + x)
    }
  }
  return Int32Array.from(samples)
}

/** How well the pictures agree when the edited one has moved, from -1 to 1; -1 also when there is nothing to see. */
function score({ width, source, edited }: Planes, samples: Int32Array, { x, y }: Point): number {
  const first = Math.floor(y) * width + Math.floor(x)
  const [right, low] = [x - Math.floor(x), y - Math.floor(y)]
  let [aSum, bSum, aaSum, bbSum, abSum] = [0, 0, 0, 0, 0]
  for (const sample of samples) {
    const i = sample + first
    const above = edited[i] + (edited[i + 1] - edited[i]) * right
    const below = edited[i + width] + (edited[i + width + 1] - edited[i + width]) * right
    const a = source[sample]
    const b = above + (below - above) * low
    aSum += a
    bSum += b
    aaSum += a * a
    bbSum += b * b
    abSum += a * b
  }
  const count = samples.length
  const [aSpread, bSpread] = [aaSum - (aSum * aSum) / count, bbSum - (bSum * bSum) / count]
  if (Math.min(aSpread, bSpread) <= leastVariance * count) return -1
  return (abSum - (aSum * bSum) / count) / Math.sqrt(aSpread * bSpread)
}

/**
 * How far the edited picture lies beside its source, in whole pixels, as what surrounds the selection tells. Nothing where
 * that is too plain to tell, or would hardly fit better. `scale` says how many pixels one of the model's covers. RGBA.
 */
export function findShift(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  mask: Mask,
  scale: number,
): Point | undefined {
  const selected = selectedBox(mask)
  if (!selected) return undefined
  const cell = Math.max(1, Math.round(scale))
  const planes = readPlanes(source, edited, mask, surroundings(mask, selected, 32 * cell), cell)
  const samples = chooseSamples(planes)
  if (samples.length < fewestSamples) return undefined

  const misfitOf = (move: Point) => 1 - score(planes, samples, move)
  const before = misfitOf({ x: 0, y: 0 })
  let best = { x: 0, y: 0, misfit: before }
  const search = (steps: number, step: number) => {
    const start = best
    let leastPrice = start.misfit
    for (let i = -steps; i <= steps; i++) {
      for (let j = -steps; j <= steps; j++) {
        const move = { x: start.x + j * step, y: start.y + i * step }
        const misfit = misfitOf(move)
        const price = misfit * (1 + priceOfLength * (Math.abs(i) + Math.abs(j)) * step)
        if (price >= leastPrice) continue
        leastPrice = price
        best = { ...move, misfit }
      }
    }
  }
  search(reach, 1)
  if (cell > 1) search(2, finestStep)
  if (best.misfit > 1 - leastScore || best.misfit >= before * (1 - worthwhile)) return undefined
  const move = { x: Math.round(best.x * cell), y: Math.round(best.y * cell) }
  return move.x || move.y ? move : undefined
}

/** Takes a shift back within a box of a picture. What then is missing at an edge is what lies next to it. RGBA. */
export function moveBack(
  pixels: Uint8ClampedArray,
  pictureWidth: number,
  { x, y, width, height }: Box,
  shift: Point,
): void {
  const whole = new Uint32Array(pixels.buffer, pixels.byteOffset, pixels.length / 4)
  const start = (row: number) => (y + row) * pictureWidth + x
  const columns = Math.min(Math.abs(shift.x), width - 1)
  for (let i = 0; i < height; i++) {
    // No row is changed before it was read.
    const row = shift.y > 0 ? i : height - 1 - i
    const from = start(Math.min(height - 1, Math.max(0, row + shift.y)))
    const to = start(row)
    if (shift.x > 0) {
      whole.copyWithin(to, from + columns, from + width)
      whole.fill(whole[to + width - columns - 1], to + width - columns, to + width)
    } else {
      whole.copyWithin(to + columns, from, from + width - columns)
      whole.fill(whole[to + columns], to, to + columns)
    }
  }
}
