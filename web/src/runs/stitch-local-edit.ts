import type { Size } from '../model/geometry/box'
import type { Box } from '../model/types'
import { stitchPatch } from '../pixels/stitch'
import { drawPng, loadImage } from './draw'

/** Puts an edited region back into the picture it was cut from, with soft edges. */
export async function stitchLocalEdit(
  sourceAddress: string,
  editedAddress: string,
  rect: Box,
  featherPercent: number,
): Promise<{ image: Blob; size: Size }> {
  const [source, edited] = await Promise.all([
    loadImage(sourceAddress, '原图尺寸无效'),
    loadImage(editedAddress, '局部拼贴失败'),
  ])
  const size = { width: source.naturalWidth, height: source.naturalHeight }
  if (rect.x + rect.width > size.width || rect.y + rect.height > size.height) {
    throw new Error('选区超出当前原图尺寸，请重新框选区域')
  }
  const { x, y, width, height } = rect
  const image = await drawPng(
    size,
    context => {
      context.drawImage(source, 0, 0)
      const before = context.getImageData(x, y, width, height)
      context.clearRect(x, y, width, height)
      context.drawImage(edited, x, y, width, height)
      const patch = context.getImageData(x, y, width, height)
      // Nothing outside of the region changes, so only the region is worked on.
      const whole = { x: 0, y: 0, width, height }
      const stitched = stitchPatch(before.data, width, height, patch.data, whole, featherPercent)
      context.putImageData(new ImageData(stitched, width, height), x, y)
    },
    '拼贴导出失败',
  )
  return { image, size }
}
