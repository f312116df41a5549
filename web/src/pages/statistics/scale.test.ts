import { expect, test } from 'vitest'
import { addressOf, readPlace } from './place'
import { chartStep, isLabelled } from './scale'

test('the steps of a chart are round whole numbers', () => {
  for (const [largest, step] of [
    [0, 1],
    [4, 1],
    [5, 2],
    [9, 5],
    [38, 10],
    [81, 25],
    [100, 25],
    [101, 50],
    [4000, 1000],
    [165_860, 50_000],
  ]) {
    expect([largest, chartStep(largest)]).toEqual([largest, step])
  }
})

test('many days share their labels', () => {
  const labelled = (days: number) =>
    Array.from({ length: days }, (_, day) => day).filter(day => isLabelled(day, days))
  expect(labelled(7)).toHaveLength(7)
  expect(labelled(14)).toEqual([0, 2, 4, 6, 8, 10, 12, 13])
  expect(labelled(30)).toEqual([0, 5, 10, 15, 20, 25, 29])
})

test('the address says what is shown, and odd values count as missing', () => {
  const read = (query: string) => readPlace(new URLSearchParams(query))
  expect(read('')).toEqual({ view: 'images', days: 7, page: 0 })
  expect(read('view=Tokens&days=15&page=-1')).toEqual({ view: 'images', days: 7, page: 0 })
  expect(read('page=1234567890').page).toBe(0)
  const place = { view: 'tokens', days: 30, page: 99 } as const
  expect(read(addressOf(place).split('?')[1])).toEqual(place)
})
