import type { Margins } from '../model/edits/expand-layout'
import { outpaintFrame, outpaintInstruction } from '../pixels/outpaint-frame'
import { drawPng, loadImage } from './draw'

export interface DrawnFrame {
  image: Blob
  /** White where the picture stays, transparent where the model may paint. */
  mask: Blob
  /** Its size, "1536:1024". */
  aspectRatio: string
  instruction: string
}

/** The picture with empty space around it, for a model to fill. */
export async function buildOutpaintFrame(
  imageAddress: string,
  margins: Margins,
  resolution?: string,
  featherPercent?: number,
): Promise<DrawnFrame> {
  const unreadable = '扩图画面无法读取'
  const image = await loadImage(imageAddress, '扩图原图无法读取')
  const size = { width: image.naturalWidth, height: image.naturalHeight }
  const frame = outpaintFrame(size, margins, resolution, featherPercent)
  const [picture, mask] = await Promise.all([
    drawPng(
      frame,
      context => {
        context.fillStyle = '#f0f0f0'
        context.fillRect(0, 0, frame.width, frame.height)
        const { x, y, width, height } = frame.image
        context.drawImage(image, x, y, width, height)
      },
      unreadable,
    ),
    drawPng(
      frame,
      context => {
        context.fillStyle = '#fff'
        const { x, y, width, height } = frame.kept
        context.fillRect(x, y, width, height)
      },
      unreadable,
    ),
  ])
  return {
    image: picture,
    mask,
    aspectRatio: `${frame.width}:${frame.height}`,
    instruction: outpaintInstruction(frame),
  }
}
