import type { Size } from '../model/geometry/box'
import type { Box } from '../model/types'
import { readFile } from './picture-files'
import { workOnPicture } from './picture-work'

/** Puts an edited region back into the picture it was cut from, with soft edges. */
export async function stitchLocalEdit(
  sourceAddress: string,
  editedAddress: string,
  rect: Box,
  featherPercent: number,
  signal?: AbortSignal,
): Promise<{ image: Blob; size: Size }> {
  const [source, edited] = await Promise.all([
    readFile(fetch, sourceAddress, '原图尺寸无效', signal),
    readFile(fetch, editedAddress, '局部拼贴失败', signal),
  ])
  return workOnPicture('stitchRegion', [source, edited, rect, featherPercent], signal)
}
