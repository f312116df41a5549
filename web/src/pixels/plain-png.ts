import type { Size } from '../model/geometry/box'

const remainders = Int32Array.from({ length: 256 }, (_, value) => {
  let rest = value
  for (let bit = 0; bit < 8; bit += 1) rest = rest & 1 ? (rest >>> 1) ^ 0xedb88320 : rest >>> 1
  return rest
})

function chunk(type: string, length: number): { whole: Uint8Array<ArrayBuffer>; view: DataView } {
  const whole = new Uint8Array(length + 12)
  const view = new DataView(whole.buffer)
  view.setUint32(0, length)
  for (let i = 0; i < 4; i += 1) whole[4 + i] = type.charCodeAt(i)
  return { whole, view }
}

function sealed({ whole, view }: ReturnType<typeof chunk>): Uint8Array<ArrayBuffer> {
  const end = whole.length - 4
  let sum = -1
  for (let i = 4; i < end; i += 1) sum = remainders[(sum ^ whole[i]) & 255] ^ (sum >>> 8)
  view.setInt32(end, ~sum)
  return whole
}

const longestBlock = 65_535
/** So many bytes can be added up before a sum has to be brought back below its modulus. */
const longestSum = 3800
const modulus = 65_521

/** A PNG without compression, strip by strip: `rows` are whole ones, as red, green, blue and alpha. */
export function createPlainPng({ width, height }: Size) {
  const header = chunk('IHDR', 13)
  header.view.setUint32(8, width)
  header.view.setUint32(12, height)
  header.whole.set([8, 6], 16)
  const start = chunk('IDAT', 2)
  start.whole.set([0x78, 0x01], 8)
  const signature = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a)
  const parts = [new Blob([signature, sealed(header), sealed(start)])]
  /** Begins with the number of its filter, which is none. */
  const line = new Uint8Array(width * 4 + 1)
  const lineLength = line.length + 5 * Math.ceil(line.length / longestBlock)
  let [low, high] = [1, 0]

  const count = () => {
    for (let i = 0; i < line.length; ) {
      for (const end = Math.min(i + longestSum, line.length); i < end; i += 1) {
        low += line[i]
        high += low
      }
      low %= modulus
      high %= modulus
    }
  }
  return {
    add(rows: Uint8ClampedArray) {
      const stride = width * 4
      const data = chunk('IDAT', (rows.length / stride) * lineLength)
      let at = 8
      for (let from = 0; from < rows.length; from += stride) {
        line.set(rows.subarray(from, from + stride), 1)
        count()
        for (let start = 0; start < line.length; start += longestBlock) {
          const block = line.subarray(start, start + longestBlock)
          data.view.setUint16(at + 1, block.length, true)
          data.view.setUint16(at + 3, ~block.length, true)
          data.whole.set(block, at + 5)
          at += 5 + block.length
        }
      }
      // As a file it leaves the memory of the page.
      parts.push(new Blob([sealed(data)]))
    },
    end(): Blob {
      const last = chunk('IDAT', 9)
      last.whole.set([1, 0, 0, 255, 255], 8)
      last.view.setUint16(13, high)
      last.view.setUint16(15, low)
      return new Blob([...parts, sealed(last), sealed(chunk('IEND', 0))], { type: 'image/png' })
    },
  }
}
