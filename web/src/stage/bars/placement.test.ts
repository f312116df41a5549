import { expect, test } from 'vitest'
import { placeBelow } from './placement'

const stage = { width: 1000, height: 600 }
const bar = { width: 300, height: 38 }
const zoomBar = { x: 12, y: 550, width: 200, height: 38 }
const box = (x: number, y: number, width = 100, height = 100) => ({ x, y, width, height })

test.each([
  ['below the selection', box(400, 200), { x: 300, y: 312 }],
  ['inside the stage', box(-50, 200), { x: 12, y: 312 }],
  ['at the bottom when there is no room below', box(400, 450), { x: 350, y: 548 }],
  ['at the bottom when the selection is out of sight', box(400, -300), { x: 350, y: 548 }],
  ['at the bottom rather than on the zoom bar', box(0, 400), { x: 350, y: 548 }],
])('the tools of a selection stand %s', (_name, selection, place) => {
  expect(placeBelow(selection, bar, stage, [zoomBar])).toEqual(place)
})

test('they stand above the zoom bar on a narrow stage', () => {
  expect(placeBelow(box(0, 450), bar, { width: 400, height: 600 }, [zoomBar])).toEqual({
    x: 50,
    y: 500,
  })
})

test('they stand above the assistant, however high it is', () => {
  const assistant = { x: 250, y: 400, width: 500, height: 188 }
  const bars = [zoomBar, assistant]
  expect(placeBelow(box(400, 300), bar, stage, bars)).toEqual({ x: 350, y: 350 })
  expect(placeBelow(box(0, 0, 1000, 600), bar, stage, bars)).toEqual({ x: 350, y: 350 })
})
