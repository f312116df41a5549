import type { Size } from '../model/geometry/box'

/** A decoded picture from an address that media elements may load. */
export async function loadImage(address: string, failure: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.src = address
  await image.decode().catch(() => {
    throw new Error(failure)
  })
  return image
}

/** The size of a picture, without decoding its pixels; undefined when it does not load. */
export function measurePicture(address: string): Promise<Size | undefined> {
  const image = new Image()
  return new Promise(resolve => {
    image.onload = () => resolve({ width: image.naturalWidth, height: image.naturalHeight })
    image.onerror = () => resolve(undefined)
    image.src = address
  })
}

/** What `draw` puts on an empty surface, as PNG. */
export async function drawPng(
  { width, height }: Size,
  draw: (context: CanvasRenderingContext2D) => void,
  failure: string,
): Promise<Blob> {
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  try {
    const context = canvas.getContext('2d', { willReadFrequently: true })
    if (!context) throw new Error(failure)
    draw(context)
    const png = await new Promise<Blob | null>(done => canvas.toBlob(done, 'image/png'))
    if (!png) throw new Error(failure)
    return png
  } finally {
    // Browsers keep the pixels until the element is collected, unless it has no size.
    canvas.width = 0
    canvas.height = 0
  }
}
