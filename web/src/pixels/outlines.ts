import type { Mask } from './mask'

/** Two grounds are alike up to the first number of levels between them, and wholly unlike from the second. */
type Range = readonly [number, number]
const ofGround: Range = [8, 24]
/** Grass beyond the edge may lie in another light. */
const beyondEdge: Range = [16, 40]
/** In one cell other grass differs by more and still is grass. */
const ofCell: Range = [24, 48]
/** Cells are half as wide as the softest edge; so many on each side tell what the ground looks like. */
const reach = 4

/** The colours of pixels added up, and their number, by cell. */
class Sums {
  private readonly sums: Float64Array

  constructor(
    private readonly across: number,
    private readonly down: number,
  ) {
    this.sums = new Float64Array(across * down * 4)
  }

  add(cell: number, pixels: Uint8ClampedArray, at: number): void {
    this.sums[cell * 4] += pixels[at]
    this.sums[cell * 4 + 1] += pixels[at + 1]
    this.sums[cell * 4 + 2] += pixels[at + 2]
    this.sums[cell * 4 + 3]++
  }

  /** Of all cells up to `steps` away, without those that are wholly `unlike`. */
  around(x: number, y: number, steps: number, unlike?: Float32Array): number[] {
    const sum = [0, 0, 0, 0]
    for (let v = Math.max(0, y - steps); v <= Math.min(this.down - 1, y + steps); v++) {
      for (let u = Math.max(0, x - steps); u <= Math.min(this.across - 1, x + steps); u++) {
        const cell = v * this.across + u
        if (unlike?.[cell] === 1) continue
        for (let i = 0; i < 4; i++) sum[i] += this.sums[cell * 4 + i]
      }
    }
    return sum
  }
}

/** How unlike two sums are on average, from 0 to 1. */
function unlikeness(a: number[], b: number[], [from, to]: Range): number {
  if (a[3] === 0 || b[3] === 0) return 0
  const levels = Math.max(...[0, 1, 2].map(c => Math.abs(a[c] / a[3] - b[c] / b[3])))
  const t = Math.min(1, Math.max(0, (levels - from) / (to - from)))
  return t * t * (3 - 2 * t)
}

/**
 * A selection ends on a ground that goes on beyond it, and what was painted has to go over into that softly; or it ends at the
 * outline of something, as where a background is exchanged. There its own edge counts, as a soft one would leave a rim of the
 * old background. So it does where the source still shows what was to be erased. Takes the softness of `faded` away in
 * both cases; `width` is that of its softest edge, in pixels.
 */
export function keepOutlines(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  mask: Mask,
  faded: Mask,
  width: number,
): void {
  const side = Math.max(4, Math.round(width / 2))
  const [across, down] = [Math.ceil(mask.width / side), Math.ceil(mask.height / side)]
  const sums = () => new Sums(across, down)
  const [before, painted, beyond] = [sums(), sums(), sums()]
  for (let y = 0, i = 0; y < mask.height; y++) {
    const row = Math.floor(y / side) * across
    for (let x = 0; x < mask.width; x++, i++) {
      const cell = row + Math.floor(x / side)
      if (mask.data[i] === 0) beyond.add(cell, source, i * 4)
      else {
        before.add(cell, source, i * 4)
        painted.add(cell, edited, i * 4)
      }
    }
  }

  /** By cell; less than nothing where nothing is selected. */
  const forCells = (find: (x: number, y: number, cell: number) => number) =>
    Float32Array.from({ length: across * down }, (_, cell) => {
      const [x, y] = [cell % across, Math.floor(cell / across)]
      return painted.around(x, y, 0)[3] === 0 ? -1 : find(x, y, cell)
    })
  const changed = forCells((x, y) =>
    unlikeness(painted.around(x, y, 0), before.around(x, y, 0), ofCell),
  )
  const unlike = forCells((x, y, cell) => {
    const ground = [painted, before].map(sum => sum.around(x, y, reach, changed))
    return Math.max(
      changed[cell],
      unlikeness(ground[0], ground[1], ofGround),
      unlikeness(painted.around(x, y, reach), beyond.around(x, y, reach), beyondEdge),
    )
  })

  // Masks of large photos were enlarged: on a blurred edge half of the old ground would stay.
  const ownEdge = (strength: number) => Math.min(255, 2 * strength)
  for (let y = 0, i = 0; y < mask.height; y++) {
    const top = (y + 0.5) / side - 0.5
    for (let x = 0; x < mask.width; x++, i++) {
      if (mask.data[i] === 0 || faded.data[i] === 255) continue
      const left = (x + 0.5) / side - 0.5
      let [share, weights] = [0, 0]
      for (const v of [Math.floor(top), Math.floor(top) + 1]) {
        for (const u of [Math.floor(left), Math.floor(left) + 1]) {
          const isInside = u >= 0 && v >= 0 && u < across && v < down
          if (!isInside || unlike[v * across + u] < 0) continue
          const weight = (1 - Math.abs(left - u)) * (1 - Math.abs(top - v))
          share += unlike[v * across + u] * weight
          weights += weight
        }
      }
      faded.data[i] = Math.max(faded.data[i], Math.round((ownEdge(mask.data[i]) * share) / weights))
    }
  }
}
