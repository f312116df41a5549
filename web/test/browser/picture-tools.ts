import { workOnPicture } from '../../src/runs/picture-work'

declare global {
  interface Window {
    tools: typeof tools
  }
}

/** For tests in the page: work on whole pictures, small ones to work on, and a look at what comes out. */
const tools = {
  work: workOnPicture,
  /** A picture with this left half and this right half. */
  halves(width: number, height: number, left: string, right = left): Promise<Blob> {
    const canvas = new OffscreenCanvas(width, height)
    const context = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D
    context.fillStyle = left
    context.fillRect(0, 0, width / 2, height)
    context.fillStyle = right
    context.fillRect(width / 2, 0, width / 2, height)
    return canvas.convertToBlob()
  },
  /** RGBA of some places, and the size. */
  async read(
    picture: Blob | ImageBitmap,
    ...places: [number, number][]
  ): Promise<(number[] | string)[]> {
    const bitmap = await createImageBitmap(picture)
    const { width, height } = bitmap
    const context = new OffscreenCanvas(width, height).getContext('2d')
    context?.drawImage(bitmap, 0, 0)
    const pixels = places.map(([x, y]) => [...(context?.getImageData(x, y, 1, 1).data ?? [])])
    return [`${width}×${height}`, ...pixels]
  },
}
window.tools = tools
