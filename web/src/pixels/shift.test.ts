import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { rasterizeSelection } from './draw-stroke'
import { findShift, moveBack } from './shift'

const size = { width: 300, height: 200 }

/** RGBA of grey things on a light ground, with a camera's or a model's grain. */
function draw(things: readonly number[][], [dx, dy]: readonly number[], seed: number) {
  const pixels = new Uint8ClampedArray(size.width * size.height * 4)
  let random = seed
  for (let i = 0; i < pixels.length; i += 4) {
    const [x, y] = [(i / 4) % size.width, Math.floor(i / 4 / size.width)]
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

test('what lies beside its place is moved back, and no gap opens at the edges', () => {
  const moved = (x: number, y: number) => {
    const rows = ['....', '.abc', '.def', '.ghi'].join('')
    const pixels = Uint8ClampedArray.from(rows, letter => letter.charCodeAt(0))
    const wide = new Uint8ClampedArray(new Uint32Array(pixels).buffer)
    moveBack(wide, 4, { x: 1, y: 1, width: 3, height: 3 }, { x, y })
    const letters = String.fromCharCode(...new Uint32Array(wide.buffer))
    return letters.match(/.{4}/g)?.join(' ')
  }
  expect(moved(1, 0)).toBe('.... .bcc .eff .hii')
  expect(moved(-1, 1)).toBe('.... .dde .ggh .ggh')
  expect(moved(0, -2)).toBe('.... .abc .abc .abc')
  expect(moved(9, 9)).toBe('.... .iii .iii .iii')
})
