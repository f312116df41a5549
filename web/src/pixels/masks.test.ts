import { readFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import {
  compactSelection,
  compactStroke,
  type ImageSelection,
  type Stroke,
  scaleStroke,
} from '../model/edits/selection'
import type { Size } from '../model/geometry/box'
import type { Box } from '../model/types'
import { blendThroughMask } from './blend'
import { drawStroke, rasterizeSelection, selectionMask } from './draw-stroke'
import { removeDrift } from './drift'
import { fadeInwards, featherMask, featherPreview } from './feather'
import { joinSoftly } from './join'
import {
  combineMasks,
  emptyMask,
  greyPixels,
  type Mask,
  readMask,
  resizeMask,
  selectedBox,
  tint,
} from './mask'

/** One digit for each pixel: 0 for none, 9 for all. */
const picture = ({ width, data }: Mask) =>
  Array.from(data, value => Math.round((value / 255) * 9))
    .join('')
    .match(new RegExp(`.{${width}}`, 'g'))

const maskOf = (...rows: string[]): Mask => ({
  width: rows[0].length,
  height: rows.length,
  data: Uint8Array.from(rows.join(''), digit => Math.round((Number(digit) / 9) * 255)),
})

const at = (x: number, y: number) => ({ x, y })
const draw = (mask: Mask, ...strokes: Partial<Stroke>[]) => {
  for (const stroke of strokes) drawStroke(mask, { width: 1, points: [], ...stroke })
  return picture(mask)
}

describe('tools', () => {
  test.each<[string, Partial<Stroke>[], string[]]>([
    [
      'a rectangle, whichever corner came first',
      [{ shape: 'rectangle', points: [at(4, 3), at(9, 9), at(1, 1)] }],
      ['00000', '09990', '09990', '00000', '00000'],
    ],
    [
      'a part of a pixel',
      [{ shape: 'rectangle', points: [at(0.5, 0), at(2, 1)] }],
      ['59000', '00000', '00000', '00000', '00000'],
    ],
    [
      'an ellipse',
      [{ shape: 'ellipse', points: [at(0, 0), at(5, 5)] }],
      ['17971', '79997', '99999', '79997', '17971'],
    ],
    [
      'no ellipse without a height',
      [{ shape: 'ellipse', points: [at(0, 2), at(5, 2)] }],
      Array(5).fill('00000'),
    ],
    [
      'a lasso that closes itself',
      [{ shape: 'lasso', points: [at(0, 0), at(4, 0), at(4, 4), at(0, 4)] }],
      ['99990', '99990', '99990', '99990', '00000'],
    ],
    [
      'a lasso that leaves the picture',
      [{ shape: 'lasso', points: [at(3, -5), at(9, -5), at(9, 9), at(3, 9)] }],
      Array(5).fill('00099'),
    ],
    [
      'what is taken away again',
      [
        { shape: 'rectangle', points: [at(0, 0), at(5, 5)] },
        { shape: 'rectangle', points: [at(1, 1), at(4, 4)], operation: 'subtract' },
      ],
      ['99999', '90009', '90009', '90009', '99999'],
    ],
  ])('%s', (_, strokes, expected) => {
    expect(draw(emptyMask({ width: 5, height: 5 }), ...strokes)).toEqual(expected)
  })

  test('a brush has round ends and no seams', () => {
    const whole = emptyMask({ width: 40, height: 20 })
    draw(whole, { width: 10, points: [at(10, 10), at(30, 10)] })
    const inPieces = emptyMask(whole)
    draw(inPieces, {
      width: 10,
      points: [at(10, 10), at(17, 10), at(17, 10), at(22.5, 10), at(30, 10)],
    })
    expect(inPieces).toEqual(whole)
    expect(selectedBox(whole)).toEqual({ x: 5, y: 5, width: 30, height: 10 })
    const area = whole.data.reduce((sum, value) => sum + value, 0) / 255
    expect(area).toBeCloseTo(20 * 10 + Math.PI * 25, 0)

    const dab = emptyMask({ width: 9, height: 9 })
    draw(dab, { width: 4, points: [at(4.5, 4.5)] })
    expect(selectedBox(dab)).toEqual({ x: 2, y: 2, width: 5, height: 5 })
  })

  test('slanted brush strokes are as wide as the brush', () => {
    const mask = emptyMask({ width: 100, height: 100 })
    draw(mask, { width: 10, points: [at(20, 20), at(80, 65)] })
    const area = mask.data.reduce((sum, value) => sum + value, 0) / 255
    expect(area / (75 * 10 + Math.PI * 25)).toBeCloseTo(1, 2)
  })
})

describe('selections', () => {
  const size = { width: 200, height: 100 }
  const rect = { x: 10, y: 20, width: 30, height: 40 }
  const strokes: Stroke[] = [{ width: 2, points: [at(100, 50)] }]

  test('a rectangle counts for its own tool only', () => {
    const boxOf = (tool: 'rectangle' | 'brush') =>
      selectedBox(rasterizeSelection(size, { tool, rect, strokes }))
    expect(boxOf('rectangle')).toEqual(rect)
    expect(boxOf('brush')).toEqual({ x: 99, y: 49, width: 2, height: 2 })
  })

  test('marks select their surroundings, and nothing is refused', () => {
    const nothing = { tool: 'rectangle' as const, rect: null, strokes: [] }
    expect(selectedBox(selectionMask(size, nothing, [at(50, 50)]))).toEqual({
      x: 26,
      y: 26,
      width: 48,
      height: 48,
    })
    expect(() => selectionMask(size, nothing)).toThrow('请先框选或涂抹要修改的区域')
  })

  test('painting for minutes is stored, and selects what it did', () => {
    const wave = (from: number) =>
      compactStroke({
        width: 40.00000000001,
        points: Array.from({ length: 200 }, (_, i) => ({
          x: 1000 + i * 20,
          y: from + 300 * Math.sin(i / 9) + ((i * 7919) % 5),
        })),
      })
    const strokes = Array.from({ length: 60 }, (_, i) => wave(1000 + i * 40))
    const corners = [at(2000, 2000), at(2004, 2000), at(2002, 2003)]
    const loop: Stroke = { width: 1, shape: 'lasso', points: corners }
    const painted = { tool: 'brush' as const, rect: null, strokes: [...strokes, loop] }
    expect(JSON.stringify(painted).length).toBeGreaterThan(50_000)
    const stored = compactSelection(painted)
    expect(JSON.stringify(stored).length).toBeLessThan(35_000)
    expect(stored.strokes[60]).toEqual(loop)

    const drawn = (selection: ImageSelection) =>
      rasterizeSelection(
        { width: 600, height: 400 },
        { ...selection, strokes: selection.strokes.map(stroke => scaleStroke(stroke, 0.1)) },
      ).data
    const [before, after] = [drawn(painted), drawn(stored)]
    const moved = before.filter((value, i) => value > 127 !== after[i] > 127)
    expect(moved.length / before.filter(value => value > 127).length).toBeLessThan(0.02)
  })
})

test('a mask goes into a picture and comes back', () => {
  const mask = maskOf('036', '990')
  expect(readMask(greyPixels(mask), mask, 'red')).toEqual(mask)
  const drawn = tint(mask, [155, 94, 232])
  expect([...drawn.slice(8, 12)]).toEqual([155, 94, 232, 170])
  expect(readMask(drawn, mask, 'alpha')).toEqual(mask)
  expect(tint(mask, [235, 50, 50], { opacity: 0.4 })[15]).toBe(102)
  expect(tint(mask, [255, 255, 255], { isInverted: true })[15]).toBe(0)
  expect(() => readMask(drawn, { width: 3, height: 3 }, 'red')).toThrow('选区尺寸无效')
})

test('masks are joined, taken away and fitted to another size', () => {
  const [a, b] = [maskOf('0990'), maskOf('0099')]
  expect(picture(combineMasks(a, b))).toEqual(['0999'])
  expect(picture(combineMasks(a, b, 'subtract'))).toEqual(['0900'])
  expect(picture(resizeMask(maskOf('09', '09'), { width: 4, height: 1 }))).toEqual(['0279'])
  expect(picture(resizeMask(maskOf('0099', '0099'), { width: 2, height: 1 }))).toEqual(['09'])
})

describe('soft edges', () => {
  // The server's tests read the same file for what it pastes itself.
  const path = new URL('../../../tests/retouch/soft_edges.json', import.meta.url)
  test.each<{ name: string; picture: Size; selection: Box; percent: number; shares: number[][] }>(
    JSON.parse(readFileSync(path, 'utf8')),
  )('$name', ({ picture: size, selection: rect, percent, shares }) => {
    const mask = rasterizeSelection(size, { tool: 'rectangle', rect, strokes: [] })
    const { data } = featherMask(mask, percent)
    expect(shares.map(([x, y]) => [x, y, data[y * size.width + x]])).toEqual(shares)
  })

  /** One piece by the plain rule: every pixel looks for the nearest one that is not selected. */
  function byRule({ width, height, data }: Mask, percent: number): number[] {
    const all = Array.from(data, (value, i) => ({ value, x: i % width, y: Math.floor(i / width) }))
    const isSelected = (x: number, y: number) =>
      x >= 0 && y >= 0 && x < width && y < height && data[y * width + x] > 0
    const selected = all.filter(({ value }) => value > 0)
    const outline = selected.flatMap(({ x, y }) =>
      [
        isSelected(x - 1, y),
        isSelected(x + 1, y),
        isSelected(x, y - 1),
        isSelected(x, y + 1),
      ].filter(is => !is),
    )
    const box = selectedBox({ width, height, data })
    const thickness = Math.min(
      box?.width ?? 0,
      box?.height ?? 0,
      (4 * selected.length) / outline.length,
    )
    const others = all.filter(({ value }) => value === 0)
    return all.map(({ value, x, y }) => {
      const steps = Math.min(...others.map(other => Math.abs(other.x - x) + Math.abs(other.y - y)))
      const t = Math.min(1, (steps - 0.5) / ((thickness * percent) / 100))
      return value && Math.round(value * t * t * (3 - 2 * t))
    })
  }

  test.each([
    ['a disc with a hole', [at(4, 5), at(30, 28)]],
    ['one that is cut off', [at(-5, -5), at(20, 50)]],
  ])('%s', (_, points) => {
    const mask = emptyMask({ width: 40, height: 33 })
    draw(
      mask,
      { shape: 'ellipse', points },
      { shape: 'rectangle', points: [at(10, 10), at(13, 12)], operation: 'subtract' },
    )
    expect([...featherMask(mask, 25).data]).toEqual(byRule(mask, 25))
  })

  test('small spots and thin strokes stay whole beside large ones', () => {
    const mask = emptyMask({ width: 1000, height: 1000 })
    draw(
      mask,
      { shape: 'rectangle', points: [at(100, 100), at(500, 500)] },
      { width: 20, points: [at(800, 200)] },
      { width: 12, points: [at(50, 950), at(950, 600)] },
      // Two arms that meet only below.
      { shape: 'rectangle', points: [at(600, 20), at(620, 60)] },
      { shape: 'rectangle', points: [at(660, 20), at(680, 60)] },
      { shape: 'rectangle', points: [at(600, 60), at(680, 80)] },
    )
    const { data } = featherMask(mask, 5)
    const shareAt = (x: number, y: number) => data[y * 1000 + x]
    expect(shareAt(100, 300)).toBeLessThan(2)
    expect(shareAt(110, 300)).toBeLessThan(255)
    expect(shareAt(120, 300)).toBe(255)
    for (const [x, y] of [
      [800, 200],
      [793, 200],
      [500, 775],
      [602, 30],
      [677, 30],
    ]) {
      expect(shareAt(x, y), `${x}, ${y}`).toBe(255)
    }
  })

  test('none when nothing is selected or nothing is to fade', () => {
    const mask = maskOf('0990')
    expect(featherMask(mask, 0)).toBe(mask)
    expect(featherMask(maskOf('000'), 25).data).toEqual(new Uint8Array(3))
  })

  test('show where the selection fades', () => {
    const pixels = featherPreview(maskOf('099'), maskOf('059'))
    expect([...pixels]).toEqual([0, 0, 0, 0, 16, 163, 131, 110, 0, 0, 0, 0])
  })
})

test('an edit shows through its mask, see-through pixels included', () => {
  const rows = (...pixels: number[][]) => new Uint8ClampedArray(pixels.flat())
  const source = rows([10, 20, 30, 255], [0, 0, 0, 255], [100, 0, 0, 128], [9, 9, 9, 0])
  const edited = rows([200, 200, 200, 255], [200, 100, 50, 255], [0, 0, 200, 255], [7, 7, 7, 0])
  blendThroughMask(source, edited, { width: 4, height: 1, data: Uint8Array.of(0, 255, 128, 255) })
  expect([...source]).toEqual([10, 20, 30, 255, 200, 100, 50, 255, 33, 0, 134, 192, 0, 0, 0, 0])

  // Laid over it, see-through parts let the source through, and no hidden colour comes out.
  const below = rows([9, 9, 9, 255], [0, 0, 0, 0])
  const above = rows([200, 100, 0, 0], [200, 100, 0, 51])
  blendThroughMask(below, above, { width: 2, height: 1, data: Uint8Array.of(255, 255) }, true)
  expect([...below]).toEqual([9, 9, 9, 255, 200, 100, 0, 51])
  expect(() => blendThroughMask(source, edited, maskOf('999'))).toThrow('编辑结果与原图尺寸不一致')
})

test('what a model paints anew gets the colours that its surroundings have in the source', () => {
  const size = { width: 40, height: 20 }
  const flat = (...colour: number[]) =>
    Uint8ClampedArray.from({ length: 40 * 20 * 4 }, (_, i) => colour[i % 4])
  const rect = { x: 10, y: 5, width: 10, height: 10 }
  const selected = rasterizeSelection(size, { tool: 'rectangle', rect, strokes: [] })
  const inside = (10 * 40 + 15) * 4
  const paint = (...colour: number[]) => {
    const edited = flat(...colour, 255)
    edited.set([50, 60, 70], inside)
    removeDrift(flat(100, 100, 100, 255), edited, selected)
    return [...edited.subarray(inside, inside + 4), ...edited.subarray(0, 4)]
  }
  expect(paint(106, 101, 97)).toEqual([44, 59, 73, 255, 100, 100, 100, 255])
  expect(paint(130, 101, 97), 'another light').toEqual([50, 60, 70, 255, 130, 101, 97, 255])
})

test('an edited region meets the colours around it, and keeps its own in the middle', () => {
  const size = { width: 200, height: 100 }
  const within = (margin: number) =>
    rasterizeSelection(size, {
      tool: 'rectangle',
      rect: { x: margin, y: margin, width: 200 - 2 * margin, height: 100 - 2 * margin },
      strokes: [],
    })
  /** By how much the edited picture still differs from the source: near its edge, in the middle. */
  const leaves = (levelsAt: (x: number) => number) => {
    const grey = (levelOf: (x: number) => number) =>
      Uint8ClampedArray.from({ length: 200 * 100 * 4 }, (_, i) =>
        i % 4 === 3 ? 255 : levelOf(Math.floor(i / 4) % 200),
      )
    const source = grey(() => 200)
    const edited = grey(x => 200 + levelsAt(x))
    removeDrift(source, edited, within(20), fadeInwards(within(1), 0.5))
    return [5, 100].map(x => edited[(50 * 200 + x) * 4] - 200)
  }
  expect(leaves(() => 12)).toEqual([0, 12])
  expect(
    leaves(() => 17),
    'another light',
  ).toEqual([17, 17])
  expect(
    leaves(x => (x < 120 ? 12 : 0)),
    'a part of it',
  ).toEqual([12, 12])
})

test('a selection goes over into a ground that stays, and nothing else shows through its soft edge', () => {
  const size = { width: 240, height: 160 }
  const rect = { x: 40, y: 30, width: 160, height: 100 }
  const selected = rasterizeSelection(size, { tool: 'rectangle', rect, strokes: [] })
  const isSelected = (x: number, y: number) => selected.data[y * 240 + x] > 0
  type Level = (x: number, y: number, channel: number) => number
  const grey = (levelAt: Level) =>
    Uint8ClampedArray.from({ length: 240 * 160 * 4 }, (_, i) => {
      const pixel = Math.floor(i / 4)
      return i % 4 === 3 ? 255 : levelAt(pixel % 240, Math.floor(pixel / 240), i % 4)
    })
  /** What comes out on both sides of the left edge, in the soft edge and in the middle. */
  const join = (before: Level, painted: Level) => {
    const [source, edited] = [grey(before), grey(painted)]
    const faded = featherMask(selected, 20)
    joinSoftly(source, edited, selected, faded, 1)
    blendThroughMask(source, edited, faded)
    return [39, 40, 50, 120].map(x => source[(80 * 240 + x) * 4])
  }
  const wall = () => 200
  const letter: Level = (x, y) => (x > 41 && x < 60 && Math.abs(y - 80) < 20 ? 20 : 200)
  expect(join(letter, wall), 'erased close to the edge').toEqual([200, 200, 200, 200])
  const text: Level = (_, y) => (y % 6 < 3 ? 20 : 200)
  expect(join(text, wall), 'text that the model has erased beyond the edge, too').toEqual([
    20, 200, 200, 200,
  ])
  const room =
    (ground: number): Level =>
    (x, y) =>
      isSelected(x, y) ? ground : 40
  expect(join(room(200), room(90)), 'another background').toEqual([40, 90, 90, 90])
  const [outside, edge, soft, middle] = join(wall, () => 140)
  expect([outside, middle], 'a shadow that goes on beyond the edge').toEqual([200, 140])
  expect(edge).toBeGreaterThan(196)
  expect(soft).toBeGreaterThan(150)
  const beside =
    (level: number): Level =>
    x =>
      x < 40 ? level : 200
  const shade = 'a thing beside the selection that was painted lighter'
  expect(join(beside(60), beside(100)), shade).toEqual([60, 200, 200, 200])
  const boards =
    (moved: number): Level =>
    (_, y) =>
      (y + moved) % 12 < 6 ? 90 : 170
  const [, first, , last] = join(boards(0), boards(4))
  expect(first, 'what was painted beside its place everywhere goes over softly').toBeGreaterThan(
    160,
  )
  expect(last).toBe(90)
  const reddish: Level = (x, y, channel) =>
    boards(0)(x, y, channel) + (isSelected(x, y) && channel === 0 ? 16 : 0)
  const erased = 'what was erased does not show through there, either'
  expect(join(reddish, boards(4)).slice(0, 2), erased).toEqual([170, 90])
  const wide: Level = (x, y) => (Math.abs(x - 120) < 87 && Math.abs(y - 80) < 53 ? 60 : 200)
  expect(join(wall, wide), 'a new thing that reaches a little over the selection').toEqual([
    200, 60, 60, 60,
  ])
  const grain: Level = (x, y) => 200 + 6 * ((x + y) % 2)
  expect(join(grain, () => 203).slice(0, 2), 'grain goes on').toEqual([206, 200])
})
