import { clamp } from '../model/limits'
import type { Box, Point } from '../model/types'
import { type Mask, selectedBox, surroundings } from './mask'

/**
 * Models paint a picture a little beside its place, by 1 or 2 of their own pixels, and some of them a little larger or smaller.
 * Where a part of it is put back into the source, lines would break at its border. The server finds where enlarged pictures lie
 * by the same rule (`retouch/registration.h`): pictures are compared by how their brightness goes up and down together.
 */

/** In pixels of the model. */
const reach = 8
/** Cells at the edge that are not compared: a moved picture has nothing there. */
const margin = reach + 2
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
/** By what share of its size a picture may have grown or shrunk. */
const growths = [-0.02, -0.015, -0.01, -0.005, 0.005, 0.01, 0.015, 0.02]
const mostGrowth = 0.025

/** What belongs to `p` lies at `p * scale` and further on by (x, y). */
export interface Shift extends Point {
  scale: number
}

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
  for (let y = margin; y < height - margin; y += step) {
    for (let x = margin; x < width - margin; x += step) {
      if (known[y * width + x]) samples.push(y * width + x)
    }
  }
  return Int32Array.from(samples)
}

/**
 * How well the pictures agree when the edited one has grown about its middle and moved, from -1 to 1; -1 also when there is
 * nothing to see.
 */
function score(
  { width, height, source, edited }: Planes,
  samples: Int32Array,
  { x, y, scale }: Shift,
): number {
  const [left, top] = [x + (width / 2) * (1 - scale), y + (height / 2) * (1 - scale)]
  let [aSum, bSum, aaSum, bbSum, abSum] = [0, 0, 0, 0, 0]
  for (const sample of samples) {
    const column = sample % width
    const u = clamp(column * scale + left, 0, width - 2)
    const v = clamp(((sample - column) / width) * scale + top, 0, height - 2)
    const i = Math.floor(v) * width + Math.floor(u)
    const right = u - Math.floor(u)
    const low = v - Math.floor(v)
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
 * How the edited picture lies beside its source, as what surrounds the selection tells: in whole pixels, unless it has another
 * size. Nothing where that is too plain to tell, or would hardly fit better. `modelPixel` says how many pixels one of the
 * model's covers. RGBA.
 */
export function findShift(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  mask: Mask,
  modelPixel: number,
): Shift | undefined {
  const selected = selectedBox(mask)
  if (!selected) return undefined
  const cell = Math.max(1, Math.round(modelPixel))
  const box = surroundings(mask, selected, 32 * cell)
  const planes = readPlanes(source, edited, mask, box, cell)
  const samples = chooseSamples(planes)
  if (samples.length < fewestSamples) return undefined

  const unmoved = { x: 0, y: 0, scale: 1 }
  const search = (
    start: Shift,
    steps: number,
    step: number,
    changes: readonly number[] = [0],
    among = samples,
  ) => {
    let best = { ...start, misfit: 1 - score(planes, among, start) }
    let leastPrice = best.misfit
    for (const change of changes) {
      for (let i = -steps; i <= steps; i++) {
        for (let j = -steps; j <= steps; j++) {
          const shift = {
            x: start.x + j * step,
            y: start.y + i * step,
            scale: start.scale + change,
          }
          const misfit = 1 - score(planes, among, shift)
          const price = misfit * (1 + priceOfLength * (Math.abs(i) + Math.abs(j)) * step)
          if (price >= leastPrice) continue
          leastPrice = price
          best = { ...shift, misfit }
        }
      }
    }
    return best
  }
  let best = search(unmoved, reach, 1)
  if (cell > 1) best = search(best, 2, finestStep)

  // Next to the selection a model likes to paint beyond it, which looks as if all had grown.
  const edge = margin * cell
  const isAside = (sample: number) => {
    const x = box.x + (sample % planes.width) * cell
    const y = box.y + Math.floor(sample / planes.width) * cell
    return (
      x < (box.x + edge + selected.x) / 2 ||
      y < (box.y + edge + selected.y) / 2 ||
      x > (box.x + box.width - edge + selected.x + selected.width) / 2 ||
      y > (box.y + box.height - edge + selected.y + selected.height) / 2
    )
  }
  const aside = samples.filter(isAside)
  if (aside.length >= fewestSamples) {
    const few = aside.filter((_, i) => i % 8 === 0)
    let grown = search(unmoved, reach, 1, growths, few)
    const fromMiddle = Math.max(planes.width, planes.height) / 2
    for (const step of [1, 1, 0.5, finestStep]) {
      const changes = [-step / fromMiddle, 0, step / fromMiddle]
      grown = search(grown, 1, step, changes, aside)
    }
    const growth = Math.abs(grown.scale - 1)
    // Grain fits a little better wherever pixels are mixed.
    const isSeen = growth * fromMiddle >= 1 && growth <= mostGrowth
    if (isSeen && grown.misfit < (1 - score(planes, aside, best)) / 2) best = grown
  }

  const before = 1 - score(planes, samples, unmoved)
  if (best.misfit > 1 - leastScore || best.misfit >= before * (1 - worthwhile)) return undefined
  const { scale } = best
  if (scale === 1) {
    const move = { x: Math.round(best.x * cell), y: Math.round(best.y * cell), scale }
    return move.x || move.y ? move : undefined
  }
  const from = (start: number, cells: number, move: number) =>
    (start + ((cells + 1) * cell - 1) / 2) * (1 - scale) + move * cell
  return {
    x: from(box.x, planes.width, best.x),
    y: from(box.y, planes.height, best.y),
    scale,
  }
}

/** Takes a shift back within a box of a picture. What then is missing at an edge is what lies next to it. RGBA. */
export function moveBack(
  pixels: Uint8ClampedArray,
  pictureWidth: number,
  { x, y, width, height }: Box,
  shift: Shift,
): void {
  const before = pixels.slice()
  for (let row = y; row < y + height; row++) {
    const v = clamp(row * shift.scale + shift.y, y, y + height - 1)
    const top = Math.floor(v)
    const down = top + 1 < y + height ? pictureWidth * 4 : 0
    for (let column = x; column < x + width; column++) {
      const u = clamp(column * shift.scale + shift.x, x, x + width - 1)
      const left = Math.floor(u)
      const right = left + 1 < x + width ? 4 : 0
      const to = (row * pictureWidth + column) * 4
      let i = (top * pictureWidth + left) * 4
      for (let c = 0; c < 4; c++, i++) {
        const above = before[i] + (before[i + right] - before[i]) * (u - left)
        const below = before[i + down] + (before[i + down + right] - before[i + down]) * (u - left)
        pixels[to + c] = above + (below - above) * (v - top)
      }
    }
  }
}
