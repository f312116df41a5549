import type { Margins } from '../model/edits/expand-layout'
import { readFile } from './picture-files'
import { workOnPicture } from './picture-work'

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
  const source = await readFile(fetch, imageAddress, '扩图原图无法读取')
  return workOnPicture('drawOutpaintFrame', [source, margins, resolution, featherPercent])
}
