import { clamp } from '../model/limits'
import type { Box } from '../model/types'
import { type Mask, selectedBox } from './mask'

/** Selected pixels that touch each other. */
interface Piece {
  left: number
  right: number
  top: number
  bottom: number
  pixels: number
  /** Sides of pixels all around it. */
  outline: number
  /** The larger piece that it turned out to belong to. */
  whole?: Piece
}

/** Selected pixels beside each other, up to but not including `right`. */
interface Run {
  left: number
  right: number
  y: number
  piece: Piece
}

function wholeOf(piece: Piece): Piece {
  let found = piece
  while (found.whole) found = found.whole
  return found
}

function join(a: Piece, b: Piece): void {
  const [piece, part] = [wholeOf(a), wholeOf(b)]
  if (piece === part) return
  piece.left = Math.min(piece.left, part.left)
  piece.right = Math.max(piece.right, part.right)
  piece.top = Math.min(piece.top, part.top)
  piece.bottom = Math.max(piece.bottom, part.bottom)
  piece.pixels += part.pixels
  piece.outline += part.outline
  part.whole = piece
}

/** All that is selected, row by row. */
function findRuns({ width, data }: Mask, box: Box): Run[] {
  const runs: Run[] = []
  /** The first run of the row above that may touch the next one. */
  let above = 0
  for (let y = box.y; y < box.y + box.height; y++) {
    const row = y * width
    const first = runs.length
    for (let x = box.x; x < box.x + box.width; x++) {
      if (data[row + x] === 0) continue
      const left = x
      while (x < box.x + box.width && data[row + x] > 0) x++
      const pixels = x - left
      const own = { left, right: x, top: y, bottom: y + 1, pixels, outline: 2 * pixels + 2 }
      runs.push({ left, right: x, y, piece: own })
      while (above < first && runs[above].right <= left) above++
      for (let i = above; i < first && runs[i].left < x; i++) {
        const shared = Math.min(x, runs[i].right) - Math.max(left, runs[i].left)
        join(runs[i].piece, own)
        wholeOf(own).outline -= 2 * shared
      }
    }
    above = first
  }
  return runs
}

/** How thick a piece is: the shorter side of a rectangle, the width of a stroke whichever way it runs. */
function thickness({ left, right, top, bottom, pixels, outline }: Piece): number {
  return Math.min(right - left, bottom - top, (4 * pixels) / outline)
}

/** How many steps each pixel of the box is away from the nearest one that is not selected. */
function countSteps({ width, height, data }: Mask, box: Box): Uint16Array {
  const far = 65_534
  const steps = new Uint16Array(box.width * box.height)
  const next = (isAtPictureEdge: boolean, isAtBoxEdge: boolean, neighbour: number) =>
    isAtPictureEdge ? far : isAtBoxEdge ? 0 : steps[neighbour]

  for (let y = 0, i = 0; y < box.height; y++) {
    const row = (box.y + y) * width + box.x
    for (let x = 0; x < box.width; x++, i++) {
      if (data[row + x] === 0) continue
      const before = next(box.x + x === 0, x === 0, i - 1)
      const above = next(box.y + y === 0, y === 0, i - box.width)
      steps[i] = Math.min(before, above, far) + 1
    }
  }
  for (let y = box.height - 1, i = steps.length - 1; y >= 0; y--) {
    for (let x = box.width - 1; x >= 0; x--, i--) {
      if (steps[i] === 0) continue
      const after = next(box.x + x === width - 1, x === box.width - 1, i + 1)
      const below = next(box.y + y === height - 1, y === box.height - 1, i + box.width)
      steps[i] = Math.min(steps[i] - 1, after, below) + 1
    }
  }
  return steps
}

/**
 * The mask with edges that fade inwards, over a share of the thickness of each piece, so that small spots beside large
 * ones stay whole. Nothing fades towards the edge of the picture: there is nothing beyond it to go over into. The server
 * fades by the same rule (`retouch/soft_edge.h`).
 */
export function featherMask(mask: Mask, percent: number): Mask {
  return fadeInwards(mask, clamp(percent, 0, 25) / 100)
}

/** The same for any share of the thickness: half of it reaches to the middle. */
export function fadeInwards(mask: Mask, share: number): Mask {
  const box = share > 0 && selectedBox(mask)
  if (!box) return mask
  const steps = countSteps(mask, box)
  const feathered = { ...mask, data: mask.data.slice() }
  for (const { left, right, y, piece } of findRuns(mask, box)) {
    const reach = thickness(wholeOf(piece)) * share
    const toSteps = (y - box.y) * box.width - box.x
    for (let x = left; x < right; x++) {
      // From the middle of the pixel to the edge.
      const t = (steps[toSteps + x] - 0.5) / reach
      if (t >= 1) continue
      const i = y * mask.width + x
      feathered.data[i] = Math.round(mask.data[i] * t * t * (3 - 2 * t))
    }
  }
  return feathered
}

/** RGBA pixels that show where a selection fades. */
export function featherPreview(mask: Mask, feathered: Mask): Uint8ClampedArray<ArrayBuffer> {
  const pixels = new Uint8ClampedArray(mask.data.length * 4)
  for (let i = 0; i < mask.data.length; i++) {
    if (feathered.data[i] < mask.data[i]) pixels.set([16, 163, 131, 110], i * 4)
  }
  return pixels
}
