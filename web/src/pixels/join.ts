import type { Mask } from './mask'

/** In pixels of the model: so wide that grain, and lines a little beside their place, count for nothing. */
const cellSide = 6
/** In levels. A smaller difference isn't seen, a larger one always. */
const [unseen, seen] = [4, 12]
/** Light changes the pixels of a cell alike, give or take so many levels; else something was painted there. */
const calm = 20

/** Three levels for each cell of a picture, and how much is known of them, from 0 to 1. */
class Cells {
  readonly values: Float32Array

  constructor(
    readonly across: number,
    readonly down: number,
  ) {
    this.values = new Float32Array(across * down * 4)
  }

  /** The levels were added up, their number is what is known. */
  average(): void {
    const { values } = this
    for (let i = 0; i < values.length; i += 4) {
      for (let c = i; c < i + 3; c++) values[c] /= values[i + 3] || 1
    }
  }

  /** Gives what isn't known the levels that lie around it. */
  fill(): void {
    const { across, down, values } = this
    if (values.length === 4) return
    const wide = new Cells(Math.ceil(across / 2), Math.ceil(down / 2))
    const forCells = (work: (x: number, y: number, known: number, i: number) => void) => {
      for (let i = 0; i < values.length; i += 4) {
        const cell = i / 4
        work(cell % across, Math.floor(cell / across), values[i + 3], i)
      }
    }
    forCells((x, y, known, i) => {
      const to = ((y >> 1) * wide.across + (x >> 1)) * 4
      for (let c = 0; c < 3; c++) wide.values[to + c] += values[i + c] * known
      wide.values[to + 3] += known
    })
    wide.average()
    for (let i = 3; i < wide.values.length; i += 4) wide.values[i] = Math.min(1, wide.values[i])
    wide.fill()
    forCells((x, y, known, i) => {
      if (known === 1) return
      for (let c = 0; c < 3; c++) {
        const around = wide.at((x + 0.5) / 2, (y + 0.5) / 2, c)
        values[i + c] = values[i + c] * known + around * (1 - known)
      }
    })
  }

  /** A level between the middles of the cells around a place. */
  at(x: number, y: number, channel: number): number {
    const { across, down, values } = this
    const left = Math.min(across - 1, Math.max(0, x - 0.5))
    const top = Math.min(down - 1, Math.max(0, y - 0.5))
    const [u, v] = [Math.floor(left), Math.floor(top)]
    const i = (v * across + u) * 4 + channel
    const right = u + 1 < across ? 4 : 0
    const low = v + 1 < down ? across * 4 : 0
    const above = values[i] + (values[i + right] - values[i]) * (left - u)
    const below = values[i + low] + (values[i + low + right] - values[i + low]) * (left - u)
    return above + (below - above) * (top - v)
  }

  /** The largest of what is found in a cell and those that touch it. */
  mostAround(cell: number, find: (neighbour: number) => number): number {
    const { across, down } = this
    const [x, y] = [cell % across, Math.floor(cell / across)]
    let most = 0
    for (let v = Math.max(0, y - 1); v <= Math.min(down - 1, y + 1); v++) {
      for (let u = Math.max(0, x - 1); u <= Math.min(across - 1, x + 1); u++) {
        most = Math.max(most, find(v * across + u))
      }
    }
    return most
  }
}

/** What two differences have in common: light that reaches over an edge is on both sides of it. */
const common = (a: number, b: number) =>
  a * b > 0 ? Math.sign(a) * Math.min(Math.abs(a), Math.abs(b)) : 0

function difference(a: Cells, i: number, b: Cells, j: number): number {
  const of = (c: number) => Math.abs(a.values[i * 4 + c] - b.values[j * 4 + c])
  return Math.max(of(0), of(1), of(2))
}

/** How much colour there is in a difference, whatever its brightness. */
const tint = (red: number, green: number, blue: number) =>
  Math.max(Math.abs(red - green), Math.abs(blue - green))

/**
 * Lets what was painted go over into its source. Light that goes on beyond the selection, such as a glow or a shadow, fades
 * towards its edge; and `faded` mixes the two pictures only where nobody sees a difference, or no more of one than where nothing
 * was selected, so that neither what was erased nor an old background shows through. `modelPixel` says how many pixels one of
 * the model's covers. RGBA pixels.
 */
export function joinSoftly(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  { width, height, data }: Mask,
  faded: Mask,
  modelPixel: number,
): void {
  const side = Math.round(cellSide * Math.max(1, modelPixel))
  const cells = () => new Cells(Math.ceil(width / side), Math.ceil(height / side))
  /** By how much the pictures differ where something is selected, and where nothing is. */
  const [within, beyond, visible] = [cells(), cells(), cells()]
  const count = within.across * within.down
  /** Of the differences beyond, in green; and what is painted there, with its squares. */
  const [squares, painted, paintedSquares] = [0, 0, 0].map(() => new Float32Array(count))
  const tints = new Float32Array(count)
  for (let y = 0, i = 0; y < height; y++) {
    const row = Math.floor(y / side) * within.across
    for (let x = 0; x < width; x++, i++) {
      const at = i * 4
      if (source[at + 3] < 255 || edited[at + 3] < 255) continue
      const { values } = data[i] > 0 ? within : beyond
      const to = (row + Math.floor(x / side)) * 4
      values[to] += edited[at] - source[at]
      values[to + 1] += edited[at + 1] - source[at + 1]
      values[to + 2] += edited[at + 2] - source[at + 2]
      values[to + 3]++
      if (data[i] > 0) continue
      const green = edited[at + 1] - source[at + 1]
      squares[to / 4] += green ** 2
      tints[to / 4] += tint(edited[at] - source[at], green, edited[at + 2] - source[at + 2]) ** 2
      painted[to / 4] += edited[at + 1]
      paintedSquares[to / 4] += edited[at + 1] ** 2
    }
  }
  within.average()
  beyond.average()

  for (let cell = 0; cell < count; cell++) {
    const known = cell * 4 + 3
    const pixels = beyond.values[known]
    const variance = squares[cell] / pixels - beyond.values[known - 2] ** 2
    const ofPainted = paintedSquares[cell] / pixels - (painted[cell] / pixels) ** 2
    const isBeyond = within.values[known] === 0 && pixels > 0
    beyond.values[known] = isBeyond && variance < calm ** 2 ? 1 : 0
    // Right beside the selection lies what was painted over its edge.
    const isApart = isBeyond && within.mostAround(cell, other => within.values[other * 4 + 3]) === 0
    visible.values[known] = isApart ? 1 : 0
    visible.values[known - 1] = isApart ? Math.sqrt(tints[cell] / pixels) : 0
    visible.values[known - 2] = isApart ? Math.sqrt(Math.max(0, Math.min(variance, ofPainted))) : 0
    within.values[known] = Math.min(1, within.values[known] / (side * side))
  }
  beyond.fill()
  within.fill()
  visible.fill()
  const apart = (cell: number, c: number) =>
    within.values[cell * 4 + c] - beyond.values[cell * 4 + c]
  for (let cell = 0; cell < count; cell++) {
    const most = (find: (neighbour: number) => number) => visible.mostAround(cell, find)
    const differing = most(other => difference(within, other, beyond, other))
    const tinted = most(other => tint(apart(other, 0), apart(other, 1), apart(other, 2)))
    // What the model has painted beside its place differs as much where nothing was selected. What was erased differs more, if
    // only in colour.
    const [misfit, misfitInColour] = [1, 2].map(c => most(other => visible.values[other * 4 + c]))
    const levels = Math.max(
      differing - 2 * misfit,
      Math.min(differing, tinted - 2 * misfitInColour),
    )
    const t = Math.min(1, Math.max(0, (levels - unseen) / (seen - unseen)))
    visible.values[cell * 4] = t * t * (3 - 2 * t)
  }

  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++, i++) {
      if (data[i] === 0 || faded.data[i] === 255) continue
      const [u, v] = [(x + 0.5) / side, (y + 0.5) / side]
      // Masks of large photos were enlarged: on a blurred edge half of the old ground would stay.
      const ownEdge = Math.min(255, 2 * data[i])
      const share = Math.round(ownEdge * visible.at(u, v, 0))
      if (share <= faded.data[i]) continue
      // The light still fades as it did.
      const rest = 1 - faded.data[i] / share
      for (let c = 0; c < 3; c++) {
        edited[i * 4 + c] -= common(within.at(u, v, c), beyond.at(u, v, c)) * rest
      }
      faded.data[i] = share
    }
  }
}
