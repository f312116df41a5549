import type { Size } from '../../model/geometry/box'
import { type Mask, readMask, tint } from '../../pixels/mask'
import { loadImage, onSurface } from '../../runs/draw'

const unreadable = '无法载入已保存的选区'

/** Reads a mask from a picture: from red when it is published, from alpha when it is a draft. */
export async function loadMask(
  address: string,
  size: Size,
  channel: 'red' | 'alpha',
): Promise<Mask> {
  const image = await loadImage(address, unreadable)
  const read = (context: CanvasRenderingContext2D) => {
    context.drawImage(image, 0, 0, size.width, size.height)
    return readMask(context.getImageData(0, 0, size.width, size.height).data, size, channel)
  }
  return onSurface(size, read, unreadable)
}

/** Drafts are read by their alpha; the colour is part of their form. */
const draftColour = [155, 94, 232] as const
const written = new WeakMap<Mask, string>()

/** A mask as the address of a PNG that holds it. The same mask is written once. */
export function maskText(mask: Mask): string {
  const text =
    written.get(mask) ??
    onSurface(
      mask,
      context => {
        const pixels = new ImageData(tint(mask, draftColour), mask.width, mask.height)
        context.putImageData(pixels, 0, 0)
        return context.canvas.toDataURL('image/png')
      },
      '无法创建编辑画布',
    )
  written.set(mask, text)
  return text
}
