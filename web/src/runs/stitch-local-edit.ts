import type { Size } from '../model/geometry/box'
import type { Box } from '../model/types'
import { workOnPicture } from './picture-work'

async function readPicture(address: string, failure: string): Promise<Blob> {
  const answer = await fetch(address).catch(() => undefined)
  if (!answer?.ok) throw new Error(failure)
  return answer.blob()
}

/** Puts an edited region back into the picture it was cut from, with soft edges. */
export async function stitchLocalEdit(
  sourceAddress: string,
  editedAddress: string,
  rect: Box,
  featherPercent: number,
): Promise<{ image: Blob; size: Size }> {
  const [source, edited] = await Promise.all([
    readPicture(sourceAddress, '原图尺寸无效'),
    readPicture(editedAddress, '局部拼贴失败'),
  ])
  return workOnPicture('stitchRegion', [source, edited, rect, featherPercent])
}
