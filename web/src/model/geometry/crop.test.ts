import { expect, test } from 'vitest'
import { type CropHandle, centredFrame, moveFrame, resizeFrame } from './crop'
import { fitted, growBy, magnify } from './magnify'
import { wheelFactor } from './view'

const picture = { width: 401, height: 300 }
const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })

test('a frame begins as large as its ratio allows', () => {
  expect(centredFrame(picture)).toEqual(box(0, 0, 401, 300))
  expect(centredFrame(picture, 1)).toEqual(box(50, 0, 300, 300))
  expect(centredFrame(picture, 2)).toEqual(box(0, 49, 401, 201))
  expect(centredFrame({ width: 4000, height: 1 }, 1 / 3)).toEqual(box(1999, 0, 1, 1))
})

test('a frame moves as far as the picture reaches', () => {
  expect(moveFrame(box(10, 10, 100, 100), { x: -20.4, y: 500 }, picture)).toEqual(
    box(0, 200, 100, 100),
  )
})

const frame = box(100, 100, 100, 50)

test.each<[string, CropHandle, [number, number], number | undefined, number[]]>([
  ['a side', { x: -1, y: 0 }, [-30.4, 99], undefined, [70, 100, 130, 50]],
  ['a corner', { x: 1, y: 1 }, [10, 20], undefined, [100, 100, 110, 70]],
  ['a corner past the picture', { x: 1, y: -1 }, [999, -999], undefined, [100, 0, 301, 150]],
  ['a corner past the other one', { x: -1, y: -1 }, [500, 500], undefined, [184, 134, 16, 16]],
  ['a corner with a ratio', { x: 1, y: 1 }, [0, 20], 2, [100, 100, 140, 70]],
  ['a corner with a ratio and little room', { x: -1, y: -1 }, [-999, 0], 2, [0, 50, 200, 100]],
  ['a side with a ratio keeps the middle', { x: 1, y: 0 }, [20, 0], 2, [100, 95, 120, 60]],
  ['a side with a ratio and little room', { x: 0, y: 1 }, [0, 999], 2, [0, 100, 300, 150]],
  ['a ratio at its smallest', { x: 1, y: 0 }, [-999, 0], 2, [100, 117, 32, 16]],
])('%s', (_, handle, [x, y], ratio, expected) => {
  expect(Object.values(resizeFrame(frame, handle, { x, y }, picture, ratio))).toEqual(expected)
})

test('the wheel magnifies a picture around the pointer and never pushes it out of the frame', () => {
  const frame = { width: 1000, height: 800 }
  const whole = { width: 1000, height: 500 }
  const twice = { deltaY: -Math.LN2 / 0.025, deltaMode: 1 }
  const near = magnify(fitted, { x: 100, y: 50 }, twice, whole, frame)
  expect(near.scale).toBeCloseTo(2)
  expect([near.x, near.y].map(Math.round)).toEqual([-100, -50])
  const edge = magnify(near, { x: 500, y: 400 }, twice, whole, frame)
  expect([edge.x, edge.y].map(Math.round)).toEqual([-700, -500])
  expect(magnify(edge, { x: 0, y: 0 }, { deltaY: 9999, deltaMode: 0 }, whole, frame)).toBe(fitted)
})

test.each([
  ['a notch of a mouse wheel', { deltaY: -120, deltaMode: 0 }, 1.13, 1.1],
  ['a line in Firefox', { deltaY: -3, deltaMode: 1 }, 1, 1.1],
  ['a small move of two fingers', { deltaY: -4, deltaMode: 0 }, 1, 1],
])('the wheel: %s', (_, turn, canvas, step) => {
  expect(wheelFactor(turn)).toBeCloseTo(canvas, 1)
  expect(growBy(1.1)(turn)).toBeCloseTo(step, 2)
})
