import { expect, test } from 'vitest'
import { featherWeight, stitchPatch } from './stitch'

const filled = (count: number, ...pixel: number[]) =>
  new Uint8ClampedArray(Array(count).fill(pixel).flat())
const rect = { x: 1, y: 1, width: 2, height: 2 }

test('a patch lands in its place and nowhere else', () => {
  const source = filled(16, 10, 20, 30, 255)
  const result = stitchPatch(source, 4, 4, filled(4, 200, 100, 0, 255), rect, 0)
  const reds = Array.from({ length: 16 }, (_, i) => result[i * 4])
  expect(reds).toEqual([10, 10, 10, 10, 10, 200, 200, 10, 10, 200, 200, 10, 10, 10, 10, 10])
  expect(source[20]).toBe(10)
})

test('see-through parts mix with the source', () => {
  const result = stitchPatch(filled(16, 0, 0, 0, 0), 4, 4, filled(4, 200, 100, 0, 51), rect, 0)
  expect([...result.slice(20, 24)]).toEqual([40, 20, 0, 51])
})

test('edges are soft', () => {
  const weights = [0, 1, 2, 3, 4].map(x => featherWeight(x, 50, 100, 100, 4))
  expect(weights).toEqual([0, 0.15625, 0.5, 0.84375, 1])
  expect(featherWeight(0, 0, 100, 100, 0)).toBe(1)
})

test('what does not fit is refused', () => {
  const source = filled(16, 0, 0, 0, 0)
  const patch = filled(4, 0, 0, 0, 0)
  expect(() => stitchPatch(source, 4, 5, patch, rect)).toThrow('原图像素尺寸无效')
  expect(() => stitchPatch(source, 4, 4, patch, { ...rect, x: 3 })).toThrow(
    '局部拼贴区域超出原图范围',
  )
  expect(() => stitchPatch(source, 4, 4, patch, rect, 26)).toThrow('羽化比例必须介于')
})
