import { expect, test } from 'vitest'
import { clipFrom, clipTime, edgeByKey, moveEdge, shortestClip } from './clip-range'

test('a clip keeps a tenth of a second, or all of a shorter film', () => {
  const range = { start: 1, end: 2 }
  const move = (edge: 'start' | 'end', to: number) => moveEdge(range, edge, to, 5, shortestClip)
  expect(move('start', 3)).toEqual({ start: 1.9, end: 2 })
  expect(move('start', -1)).toEqual({ start: 0, end: 2 })
  expect(move('end', 0)).toEqual({ start: 1, end: 1.1 })
  expect(move('end', 9)).toEqual({ start: 1, end: 5 })
  expect(clipFrom(4.95, 5)).toEqual({ start: 4.9, end: 5 })
  expect(clipFrom(5, 5)).toEqual({ start: 0, end: 5 })
  expect(clipFrom(0.04, 0.05)).toEqual({ start: 0, end: 0.05 })
  expect(moveEdge({ start: 0, end: 0.05 }, 'start', 1, 0.05, shortestClip).start).toBe(0)
})

test('keys move an end by a tenth, by a second, or all the way', () => {
  const press = (key: string, shiftKey = false) => edgeByKey({ key, shiftKey }, 3, 8)
  expect([press('ArrowDown'), press('ArrowRight', true), press('Home'), press('End')]).toEqual([
    2.9, 4, 0, 8,
  ])
  expect(press('a')).toBeUndefined()
})

test('times of clips', () => {
  expect([65.2, 0, 59.96, 600.04].map(clipTime)).toEqual(['1:05.2', '0:00.0', '1:00.0', '10:00.0'])
})
