import type { Size } from '../../model/geometry/box'
import { createPlainPng } from '../../pixels/plain-png'

type Context = OffscreenCanvasRenderingContext2D

export function makeSurface({ width, height }: Size): Context {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('无法创建编辑画布')
  return context
}

export async function decode(file: Blob, failure = '图像无法读取'): Promise<ImageBitmap> {
  return createImageBitmap(file).catch(() => {
    throw new Error(failure)
  })
}

/** Draws a picture over the whole surface and lets go of it. */
export function fill(context: Context, picture: ImageBitmap): void {
  context.drawImage(picture, 0, 0, context.canvas.width, context.canvas.height)
  picture.close()
}

/** The RGBA pixels of a picture, scaled to a size. */
export function readPixels(picture: ImageBitmap, size: Size): Uint8ClampedArray<ArrayBuffer> {
  const context = makeSurface(size)
  fill(context, picture)
  return context.getImageData(0, 0, size.width, size.height).data
}

export async function toPng({ canvas }: Context): Promise<Blob> {
  return canvas.convertToBlob({ type: 'image/png' }).catch(() => {
    throw new Error('图像导出失败')
  })
}

const rowsAtOnce = 256

/**
 * The same for photos on their way to the canvas or into an order. The server compresses them in a moment, and browsers
 * take half a minute.
 */
export function toPlainPng(context: Context): Blob {
  const { width, height } = context.canvas
  const png = createPlainPng({ width, height })
  for (let y = 0; y < height; y += rowsAtOnce) {
    png.add(context.getImageData(0, y, width, Math.min(rowsAtOnce, height - y)).data)
  }
  return png.end()
}

/** Stores pixels as they are: drawn on a surface they would lose colour where they are see-through. */
export function pixelsToPng(pixels: Uint8ClampedArray<ArrayBuffer>, size: Size): Promise<Blob> {
  const context = makeSurface(size)
  context.putImageData(new ImageData(pixels, size.width, size.height), 0, 0)
  return toPng(context)
}
