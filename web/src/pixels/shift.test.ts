import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { overlap } from '../model/geometry/box'
import type { Box } from '../model/types'
import { rasterizeSelection } from './draw-stroke'
import { findShift, moveBack } from './shift'

const size = { width: 300, height: 200 }

/** RGBA of grey things on a light ground, with a camera's or a model's grain. */
function draw(
  things: readonly number[][],
  [dx, dy]: readonly number[],
  seed: number,
  { width, height } = size,
) {
  const pixels = new Uint8ClampedArray(width * height * 4)
  let random = seed
  for (let i = 0; i < pixels.length; i += 4) {
    const [x, y] = [(i / 4) % width, Math.floor(i / 4 / width)]
    const thing = things.findLast(
      ([left, top, width, height]) =>
        x - dx >= left && x - dx < left + width && y - dy >= top && y - dy < top + height,
    )
    random = (Math.imul(random, 1664525) + 1013904223) >>> 0
    pixels.fill((thing?.[4] ?? 190) + (random >>> 29), i, i + 3)
    pixels[i + 3] = 255
  }
  return pixels
}

// The server's tests read the same file for pictures that are enlarged.
const path = new URL('../../../tests/retouch/shifts.json', import.meta.url)
test.each<{ name: string; things: number[][]; moved: number[]; found: number[] }>(
  JSON.parse(readFileSync(path, 'utf8')),
)('$name', ({ things, moved, found }) => {
  const rect = { x: 100, y: 70, width: 60, height: 50 }
  const mask = rasterizeSelection(size, { tool: 'rectangle', rect, strokes: [] })
  const { x, y } = findShift(draw(things, [0, 0], 1), draw(things, moved, 2), mask, 1) ?? {
    x: 0,
    y: 0,
  }
  expect([x || 0, y || 0]).toEqual(found)
})

test('a picture that a model has painted larger gets its size back', () => {
  const large = { width: 600, height: 400 }
  const rect = { x: 150, y: 100, width: 300, height: 200 }
  const mask = rasterizeSelection(large, { tool: 'rectangle', rect, strokes: [] })
  const things = [
    [90, 40, 20, 300, 40],
    [480, 60, 16, 280, 60],
    [60, 70, 480, 12, 90],
    [100, 330, 420, 14, 120],
  ]
  const grown = things.map(([x, y, width, height, grey]) => [
    ...[x * 1.015 - 4, y * 1.015 - 3, width * 1.015, height * 1.015],
    grey,
  ])
  const source = draw(things, [0, 0], 1, large)
  const edited = draw(grown, [0, 0], 2, large)
  const misfit = () => source.filter((level, i) => Math.abs(level - edited[i]) > 30).length
  const before = misfit()
  const shift = findShift(source, edited, mask, 1)
  if (shift) moveBack(edited, large.width, { x: 0, y: 0, ...large }, shift)
  expect(misfit()).toBeLessThan(before / 2)
})

test('what is painted beyond the selection does not count as growth', () => {
  const large = { width: 600, height: 400 }
  const rect = { x: 150, y: 100, width: 300, height: 200 }
  const mask = rasterizeSelection(large, { tool: 'rectangle', rect, strokes: [] })
  const waves = (thing?: Box) => {
    const pixels = new Uint8ClampedArray(large.width * large.height * 4).fill(255)
    for (let i = 0; i < pixels.length; i += 4) {
      const [x, y] = [(i / 4) % large.width, Math.floor(i / 4 / large.width)]
      const isThing = thing && overlap(thing, { x, y, width: 1, height: 1 })
      const grey = isThing ? 60 : 128 + 50 * Math.sin(x / 40) + 50 * Math.cos(y / 30)
      pixels.fill(grey, i, i + 3)
    }
    return pixels
  }
  const thing = { x: rect.x - 4, y: rect.y - 4, width: rect.width + 8, height: rect.height + 8 }
  expect(findShift(waves(), waves(thing), mask, 1)).toBeUndefined()
})

test('what lies beside its place is moved back, and no gap opens at the edges', () => {
  const moved = (x: number, y: number) => {
    const rows = ['....', '.abc', '.def', '.ghi'].join('')
    const pixels = Uint8ClampedArray.from(rows, letter => letter.charCodeAt(0))
    const wide = new Uint8ClampedArray(new Uint32Array(pixels).buffer)
    moveBack(wide, 4, { x: 1, y: 1, width: 3, height: 3 }, { x, y, scale: 1 })
    const letters = String.fromCharCode(...new Uint32Array(wide.buffer))
    return letters.match(/.{4}/g)?.join(' ')
  }
  expect(moved(1, 0)).toBe('.... .bcc .eff .hii')
  expect(moved(-1, 1)).toBe('.... .dde .ggh .ggh')
  expect(moved(0, -2)).toBe('.... .abc .abc .abc')
  expect(moved(9, 9)).toBe('.... .iii .iii .iii')
})
