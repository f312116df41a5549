import { expect, test } from 'vitest'
import { outpaintFrame, outpaintInstruction } from './outpaint-frame'

const margins = (left: number, right = 0, top = 0, bottom = 0) => ({ left, right, top, bottom })

test('the picture keeps its size, unless the frame is fitted to what models make', () => {
  const size = { width: 1000, height: 500 }
  expect(outpaintFrame(size, margins(24, 0, 12))).toEqual({
    width: 1024,
    height: 512,
    image: { x: 24, y: 12, width: 1000, height: 500 },
    kept: { x: 24, y: 12, width: 1000, height: 500 },
  })

  const fitted = outpaintFrame(size, margins(536), '1K')
  expect(fitted).toEqual({
    width: 1536,
    height: 1024,
    image: { x: 536, y: 262, width: 1000, height: 500 },
    // Soft at the side that grows only.
    kept: { x: 576, y: 262, width: 960, height: 500 },
  })
  expect(outpaintFrame(size, margins(536), '1K', 0).kept.x).toBe(536)
  expect(outpaintInstruction(fitted)).toContain('输入画面为 1536×1024，原图位于 x=536, y=262')
  expect(outpaintFrame({ width: 10, height: 10 }, margins(10, 0, 10), '4K').width).toBe(1024)
})

test('a photo goes out as fine as the model paints', () => {
  const photo = { width: 4000, height: 6000 }
  const sent = (resolution: string) => outpaintFrame(photo, margins(2500, 2500), resolution).width
  expect(['默认', '1K', '2K', '4K'].map(sent)).toEqual([1536, 1536, 3072, 3840])
})

test.each([
  ['扩图范围应在 0–4096 像素之间', 100, margins(0)],
  ['扩图范围应在 0–4096 像素之间', 100, margins(4097)],
  ['扩图范围应在 0–4096 像素之间', 100, margins(1.5)],
  ['扩图后画面过大，请缩小扩展范围', 6000, margins(4096, 4096)],
])('%s', (message, side, wanted) => {
  expect(() => outpaintFrame({ width: side, height: side }, wanted)).toThrow(message)
})
