import { expect, test } from 'vitest'
import { overlap } from './box'
import { layInRows } from './rows'

test('boxes lie in rows that keep their distance', () => {
  const sizes = Array.from({ length: 10 }, (_, i) => ({
    width: 100 + i * 10,
    height: 200 - i * 10,
  }))
  const { places, whole } = layInRows(sizes, { width: 20, height: 20 })
  expect(new Set(places.map(({ y }) => y)).size).toBe(3)
  const boxes = places.map((place, i) => ({ ...place, ...sizes[i] }))
  const wide = boxes.map(box => ({ ...box, width: box.width + 19, height: box.height + 19 }))
  const pairs = wide.flatMap((box, i) => boxes.slice(i + 1).filter(other => overlap(box, other)))
  expect(pairs).toEqual([])
  expect(whole.width).toBe(Math.max(...boxes.map(({ x, width }) => x + width)))
})
