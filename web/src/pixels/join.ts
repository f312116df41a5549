import { clamp } from '../model/limits'
import type { Mask } from './mask'

/** In pixels of the model: so wide that grain, and lines a little beside their place, count for nothing. */
const cellSide = 6
/** In levels. A smaller difference isn't seen, a larger one always. */
const [unseen, seen] = [4, 12]
/** Light changes the pixels of a cell alike, give or take so many levels; else something was painted there. */
const calm = 20

/** A level for each cell of a picture. */
class Plane {
  readonly levels: Float32Array

  constructor(
    readonly across: number,
    readonly down: number,
  ) {
    this.levels = new Float32Array(across * down)
  }

  /** Gives cells the levels that lie around them, as far as their own aren't `known`, from 0 to 1. */
  fill(known: Float32Array): void {
    const { across, down, levels } = this
    if (levels.length === 1) return
    const wide = new Plane(Math.ceil(across / 2), Math.ceil(down / 2))
    const knownThere = new Float32Array(wide.levels.length)
    for (let cell = 0; cell < levels.length; cell++) {
      const to = (Math.floor(cell / across) >> 1) * wide.across + ((cell % across) >> 1)
      wide.levels[to] += levels[cell] * known[cell]
      knownThere[to] += known[cell]
    }
    for (let cell = 0; cell < knownThere.length; cell++) {
      wide.levels[cell] /= knownThere[cell] || 1
      knownThere[cell] = Math.min(1, knownThere[cell])
    }
    wide.fill(knownThere)
    for (let cell = 0; cell < levels.length; cell++) {
      if (known[cell] === 1) continue
      const around = wide.at(((cell % across) + 0.5) / 2, (Math.floor(cell / across) + 0.5) / 2)
      levels[cell] = levels[cell] * known[cell] + around * (1 - known[cell])
    }
  }

  /** A level between the middles of the cells around a place. */
  at(x: number, y: number): number {
    const { across, down, levels } = this
    const left = clamp(x - 0.5, 0, across - 1)
    const top = clamp(y - 0.5, 0, down - 1)
    const [u, v] = [Math.floor(left), Math.floor(top)]
    const i = v * across + u
    const right = u + 1 < across ? 1 : 0
    const low = v + 1 < down ? across : 0
    const above = levels[i] + (levels[i + right] - levels[i]) * (left - u)
    const below = levels[i + low] + (levels[i + low + right] - levels[i + low]) * (left - u)
    return above + (below - above) * (top - v)
  }

  /** The highest level of a cell and those that touch it. */
  mostAround(cell: number): number {
    const { across, down, levels } = this
    const [x, y] = [cell % across, Math.floor(cell / across)]
    let most = 0
    for (let v = Math.max(0, y - 1); v <= Math.min(down - 1, y + 1); v++) {
      for (let u = Math.max(0, x - 1); u <= Math.min(across - 1, x + 1); u++) {
        most = Math.max(most, levels[v * across + u])
      }
    }
    return most
  }
}

/** What two differences have in common: light that reaches over an edge is on both sides of it. */
const common = (a: number, b: number) =>
  a * b > 0 ? Math.sign(a) * Math.min(Math.abs(a), Math.abs(b)) : 0

/** How much colour there is in a difference, whatever its brightness. */
const tint = (red: number, green: number, blue: number) =>
  Math.max(Math.abs(red - green), Math.abs(blue - green))

/**
 * Looks at the pictures in cells of so many pixels: by how much they differ in each colour `within` the selection and `beyond` it,
 * and how much of that would be `visible`, from 0 to 1.
 */
function compare(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  { width, height, data }: Mask,
  side: number,
) {
  const plane = () => new Plane(Math.ceil(width / side), Math.ceil(height / side))
  const planes = () => [plane(), plane(), plane()]
  const [within, beyond] = [planes(), planes()]
  /** How many pixels are selected, and how many are not. */
  const [selected, others] = [plane(), plane()]
  const count = selected.levels.length
  const sums = () => new Float32Array(count)
  /** Where nothing is selected, in green: squares of the differences, what is painted, its squares; and those of the tint. */
  const [squares, painted, paintedSquares, tints] = [sums(), sums(), sums(), sums()]
  for (let y = 0, i = 0; y < height; y++) {
    const row = Math.floor(y / side) * selected.across
    for (let x = 0; x < width; x++, i++) {
      const at = i * 4
      if (source[at + 3] < 255 || edited[at + 3] < 255) continue
      const cell = row + Math.floor(x / side)
      const [differences, pixels] = data[i] > 0 ? [within, selected] : [beyond, others]
      const red = edited[at] - source[at]
      const green = edited[at + 1] - source[at + 1]
      const blue = edited[at + 2] - source[at + 2]
      differences[0].levels[cell] += red
      differences[1].levels[cell] += green
      differences[2].levels[cell] += blue
      pixels.levels[cell]++
      if (data[i] > 0) continue
      squares[cell] += green ** 2
      painted[cell] += edited[at + 1]
      paintedSquares[cell] += edited[at + 1] ** 2
      tints[cell] += tint(red, green, blue) ** 2
    }
  }

  /** How much is seen of what the model has painted beside its place, and how much of its colour. */
  const [misfit, misfitInColour] = [plane(), plane()]
  const [knownWithin, knownBeyond, knownMisfit] = [sums(), sums(), sums()]
  for (let cell = 0; cell < count; cell++) {
    const [inside, pixels] = [selected.levels[cell], others.levels[cell]]
    for (const { levels } of within) levels[cell] /= inside || 1
    for (const { levels } of beyond) levels[cell] /= pixels || 1
    knownWithin[cell] = Math.min(1, inside / (side * side))
    if (inside > 0 || pixels === 0) continue
    const variance = squares[cell] / pixels - beyond[1].levels[cell] ** 2
    if (variance < calm ** 2) knownBeyond[cell] = 1
    // Right beside the selection lies what was painted over its edge.
    if (selected.mostAround(cell) > 0) continue
    const ofPainted = paintedSquares[cell] / pixels - (painted[cell] / pixels) ** 2
    misfit.levels[cell] = Math.sqrt(Math.max(0, Math.min(variance, ofPainted)))
    misfitInColour.levels[cell] = Math.sqrt(tints[cell] / pixels)
    knownMisfit[cell] = 1
  }
  for (const each of within) each.fill(knownWithin)
  for (const each of beyond) each.fill(knownBeyond)
  for (const each of [misfit, misfitInColour]) each.fill(knownMisfit)

  const [difference, tinted, visible] = planes()
  for (let cell = 0; cell < count; cell++) {
    const [red, green, blue] = within.map((each, c) => each.levels[cell] - beyond[c].levels[cell])
    difference.levels[cell] = Math.max(Math.abs(red), Math.abs(green), Math.abs(blue))
    tinted.levels[cell] = tint(red, green, blue)
  }
  for (let cell = 0; cell < count; cell++) {
    // What the model has painted beside its place differs as much where nothing was selected. What was erased differs more, if
    // only in colour.
    const differing = difference.mostAround(cell)
    const levels = Math.max(
      differing - 2 * misfit.mostAround(cell),
      Math.min(differing, tinted.mostAround(cell) - 2 * misfitInColour.mostAround(cell)),
    )
    const t = clamp((levels - unseen) / (seen - unseen), 0, 1)
    visible.levels[cell] = t * t * (3 - 2 * t)
  }
  return { within, beyond, visible }
}

/**
 * Lets what was painted go over into its source. Light that goes on beyond the selection, such as a glow or a shadow, fades
 * towards its edge; and `faded` mixes the two pictures only where nobody sees a difference, or no more of one than where nothing
 * was selected, so that neither what was erased nor an old background shows through. `modelPixel` says how many pixels one of
 * the model's covers. RGBA pixels.
 */
export function joinSoftly(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  selected: Mask,
  faded: Mask,
  modelPixel: number,
): void {
  const { width, height, data } = selected
  const side = Math.round(cellSide * Math.max(1, modelPixel))
  const { within, beyond, visible } = compare(source, edited, selected, side)
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++, i++) {
      if (data[i] === 0 || faded.data[i] === 255) continue
      const [u, v] = [(x + 0.5) / side, (y + 0.5) / side]
      // Masks of large photos were enlarged: on a blurred edge half of the old ground would stay.
      const ownEdge = Math.min(255, 2 * data[i])
      const share = Math.round(ownEdge * visible.at(u, v))
      if (share <= faded.data[i]) continue
      // The light still fades as it did.
      const rest = 1 - faded.data[i] / share
      for (let c = 0; c < 3; c++) {
        edited[i * 4 + c] -= common(within[c].at(u, v), beyond[c].at(u, v)) * rest
      }
      faded.data[i] = share
    }
  }
}
