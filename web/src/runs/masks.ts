import { selectionPrompt } from '../model/edits/prompts'
import { sentPart } from '../model/edits/sent-part'
import type { Size } from '../model/geometry/box'
import type { ModelEntry } from '../model/models/catalog'
import type { Box, Id } from '../model/types'
import { pictureFile, pngFile, readFile } from './picture-files'
import type { workOnPicture } from './picture-work'

/** How models are told which part of a picture they may change. Stored masks are white there and black elsewhere. */

export interface MaskTools {
  workOnPicture: typeof workOnPicture
  /** Undefined for a picture that does not load. */
  measure(address: string): Promise<Size | undefined>
  findSelected(mask: Blob): Promise<Box>
}

/** A stored mask as the service of a model reads it: Wanx as it is, all others clear where they may paint. */
export async function maskFile(
  tools: Pick<MaskTools, 'workOnPicture'>,
  { providerProtocol }: Pick<ModelEntry, 'providerProtocol'>,
  mask: Blob,
  size: Size,
  signal?: AbortSignal,
): Promise<File> {
  const isWanx = providerProtocol?.startsWith('dashscope-image-')
  const drawn = isWanx ? mask : await tools.workOnPicture('makeNativeMask', [mask, size], signal)
  return pngFile(drawn, 'mask.png')
}

interface Reading extends MaskTools {
  request: typeof fetch
  assetUrl(assetId: Id): string
}

/** What of a picture goes out with what its mask selects; nothing when all of it does. */
export async function findSentPart(
  { request, assetUrl, measure, findSelected }: Reading,
  { assetId, maskAssetId }: { assetId: Id; maskAssetId: Id },
  resolution: string,
  signal: AbortSignal,
): Promise<Box | undefined> {
  const size = await measure(assetUrl(assetId))
  const mask = await readFile(request, assetUrl(maskAssetId), '蒙版无法读取', signal)
  return size && sentPart(size, await findSelected(mask), resolution)
}

interface Selected {
  model: ModelEntry
  /** `mask`, `markup` or `instruction`. */
  way: string
  source: { file: File; size: Size }
  mask: Blob
  prompt: string
}

/** What is sent for a selected part of a picture: the picture, and a mask or other words. */
export async function selectionOrder(
  tools: MaskTools,
  { model, way, source, mask, prompt }: Selected,
  signal?: AbortSignal,
): Promise<{ picture: File; mask?: File; prompt: string }> {
  if (way === 'instruction') {
    const box = await tools.findSelected(mask)
    return { picture: source.file, prompt: selectionPrompt(prompt, box) }
  }
  const { size } = source
  if (way === 'mask') {
    const file = await maskFile(tools, model, mask, size, signal)
    return { picture: source.file, mask: file, prompt }
  }
  const veiled = await tools.workOnPicture('drawVeil', [source.file, mask, size], signal)
  return { picture: pictureFile(veiled, 'selected-source'), prompt: selectionPrompt(prompt) }
}
