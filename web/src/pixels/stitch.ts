import type { Box } from '../model/types'

/** How much of a patch shows at one of its pixels: soft towards the edges, 1 inside. */
export function featherWeight(
  x: number,
  y: number,
  width: number,
  height: number,
  percent: number,
): number {
  if (percent === 0) return 1
  const edge = Math.min(x, y, width - 1 - x, height - 1 - y)
  const t = Math.min(1, edge / ((Math.min(width, height) * percent) / 100))
  return t * t * (3 - 2 * t)
}

/** Pastes an edited rectangle back into its source with soft edges. All pixels are RGBA. */
export function stitchPatch(
  source: Uint8ClampedArray,
  width: number,
  height: number,
  patch: Uint8ClampedArray,
  rect: Box,
  featherPercent = 5,
): Uint8ClampedArray<ArrayBuffer> {
  if (!(width >= 1 && height >= 1) || source.length !== width * height * 4) {
    throw new Error('原图像素尺寸无效')
  }
  const isInside =
    [rect.x, rect.y, rect.width, rect.height].every(Number.isInteger) &&
    rect.x >= 0 &&
    rect.y >= 0 &&
    rect.width > 0 &&
    rect.height > 0 &&
    rect.x + rect.width <= width &&
    rect.y + rect.height <= height
  if (!isInside || patch.length !== rect.width * rect.height * 4) {
    throw new Error('局部拼贴区域超出原图范围')
  }
  if (!(featherPercent >= 0 && featherPercent <= 25)) {
    throw new Error('羽化比例必须介于 0% 和 25%')
  }

  const result = new Uint8ClampedArray(source)
  for (let y = 0; y < rect.height; y++) {
    for (let x = 0; x < rect.width; x++) {
      const from = (y * rect.width + x) * 4
      const to = ((rect.y + y) * width + rect.x + x) * 4
      const alpha = patch[from + 3] / 255
      const weight = alpha * featherWeight(x, y, rect.width, rect.height, featherPercent)
      if (weight === 0) continue
      for (let channel = 0; channel < 3; channel++) {
        result[to + channel] = Math.round(
          source[to + channel] * (1 - weight) + patch[from + channel] * weight,
        )
      }
      result[to + 3] = Math.max(source[to + 3], Math.round(weight * 255))
    }
  }
  return result
}
