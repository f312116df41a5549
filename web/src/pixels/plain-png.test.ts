import { inflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { createPlainPng } from './plain-png'

test('a picture of several strips, whose rows take several blocks, is stored as it is', async () => {
  const [width, height] = [20_000, 9]
  const pixels = Uint8ClampedArray.from({ length: width * height * 4 }, (_, i) => (i * i) >> 3)
  const png = createPlainPng({ width, height })
  png.add(pixels.subarray(0, width * 4 * 5))
  png.add(pixels.subarray(width * 4 * 5))
  const file = Buffer.from(await png.end().arrayBuffer())

  const data: Buffer[] = []
  for (let at = 8; at < file.length; at += 12 + file.readUInt32BE(at)) {
    const isData = file.toString('latin1', at + 4, at + 8) === 'IDAT'
    if (isData) data.push(file.subarray(at + 8, at + 8 + file.readUInt32BE(at)))
  }
  const rows = inflateSync(Buffer.concat(data)) // which compares its sum
  const stored = Array.from({ length: height }, (_, y) =>
    rows.subarray(y * (width * 4 + 1) + 1, (y + 1) * (width * 4 + 1)),
  )
  expect(Buffer.concat(stored).equals(Buffer.from(pixels.buffer))).toBe(true)
})
