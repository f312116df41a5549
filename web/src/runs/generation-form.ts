import type { PicturePart } from '../api/assets'
import type { Margins } from '../model/edits/expand-layout'
import { givenRegion } from '../model/flow/local-edits'
import { orderedCount } from '../model/flow/ordered-count'
import { imageRunInputs, runPrompt, videoRunInputs } from '../model/flow/run-inputs'
import { capabilityProfile, imageOptionsOf, selectionWay } from '../model/models/capabilities'
import type { ModelEntry } from '../model/models/catalog'
import { nodeAspect, nodeResolution, takesVideoModes } from '../model/models/traits'
import { isVideoKind } from '../model/nodes/kinds'
import { dataNumber, dataText } from '../model/nodes/node-data'
import type { Box, Dataflow, DataflowNode, Id } from '../model/types'
import { isOutpaint, sentImages, videoModeOf } from './check-node'
import { type MaskTools, selectionOrder } from './masks'
import type { buildOutpaintFrame } from './outpaint'
import { pictureFile, pngFile, readFile } from './picture-files'

/** Where the form gets its pictures and films from. */
export interface FormMedia extends MaskTools {
  request: typeof fetch
  assetUrl(assetId: Id, options?: { part?: PicturePart }): string
  buildOutpaintFrame: typeof buildOutpaintFrame
}

export function outpaintMargins(node: DataflowNode): Margins {
  const margin = (side: keyof Margins) => dataNumber(node, side) ?? 256
  return {
    left: margin('left'),
    right: margin('right'),
    top: margin('top'),
    bottom: margin('bottom'),
  }
}

/** The order for one run of an image or video node. Reads everything that is wired into it. `part`: see OrderFrame. */
export async function buildGenerationForm(
  media: FormMedia,
  graph: Dataflow,
  node: DataflowNode,
  model: ModelEntry,
  { requestId, part }: { requestId: Id; part?: Box },
  signal?: AbortSignal,
): Promise<FormData> {
  const form = new FormData()
  for (const [name, value] of textFields(graph, node, model, requestId)) {
    if (value !== undefined) form.append(name, value)
  }
  const read = (assetId: Id, failure: string, shown?: PicturePart) =>
    readFile(media.request, media.assetUrl(assetId, { part: shown }), failure, signal)

  if (isVideoKind(node.kind)) {
    const hasModes = takesVideoModes(model)
    const inputs = videoRunInputs(graph, node.id)
    const isFrames = hasModes && videoModeOf(node) === 'frames'
    const images = [
      inputs.firstFrame,
      inputs.lastFrame,
      ...(isFrames ? [] : inputs.referenceImages),
    ].filter(id => id !== undefined)
    // One still begins the film, and beside both frames there may be more.
    if (images.length > 1 && inputs.referenceImages.length > 0 && !inputs.lastFrame) {
      form.set('videoInputMode', 'references')
    }
    await appendImages(form, read, images)
    const videoField = hasModes ? 'referenceVideos' : 'videoReference'
    for (const video of await Promise.all(inputs.referenceVideos.map(id => readVideo(read, id)))) {
      form.append(videoField, video)
    }
    return form
  }

  const inputs = imageRunInputs(graph, node.id)
  const images = sentImages(inputs)
  const region = inputs.localEdit?.cropRect ?? givenRegion(graph, images)?.crop
  // The result goes back into its place, so it has to have that shape.
  if (region) form.set('aspectRatio', `${region.width}:${region.height}`)
  if (isOutpaint(node)) {
    const address = media.assetUrl(images[0])
    const frame = await media.buildOutpaintFrame(address, outpaintMargins(node))
    form.set('aspectRatio', frame.aspectRatio)
    form.append('referenceFiles', pngFile(frame.image, 'frame.png'))
    if (capabilityProfile(model).nativeMask) {
      form.append('canvasNodeMask', pngFile(frame.mask, 'mask.png'))
    } else {
      form.set('prompt', `${frame.instruction}\n${inputs.prompt}`)
    }
    await appendImages(form, read, images.slice(1))
    return form
  }
  const { mask, source, prompt } = inputs
  if (mask && source) {
    const size = await media.measure(media.assetUrl(source))
    if (!size) throw new Error(unreadable)
    const shown = part ?? size
    const place = part && { box: part, photo: size }
    form.set('aspectRatio', `${shown.width}:${shown.height}`)
    const selected = {
      model,
      way: selectionWay(model, imageOptionsOf(node).editMode),
      source: { file: pictureFile(await read(source, unreadable, place), source), size: shown },
      mask: await read(mask, '蒙版无法读取', place),
      prompt,
    }
    const order = await selectionOrder(media, selected, signal)
    form.set('prompt', order.prompt)
    form.append('referenceFiles', order.picture)
    await appendImages(form, read, inputs.images)
    if (order.mask) form.append('canvasNodeMask', order.mask)
    return form
  }
  await appendImages(form, read, images)
  return form
}

/** In the order in which they are sent; undefined ones are left out. */
function textFields(
  graph: Dataflow,
  node: DataflowNode,
  model: ModelEntry,
  requestId: Id,
): [string, string | undefined][] {
  const { operation, layerMaxImages, background, editMode } = imageOptionsOf(node)
  const isVideo = isVideoKind(node.kind)
  const hasModes = isVideo && takesVideoModes(model)
  const standIn = operation ? '识别并拆分图片中的主要元素' : ''
  const isToldGround = background && capabilityProfile(model).transparency === 'prompt'
  const ground = isToldGround ? '\n背景透明，输出透明背景 PNG。' : ''
  return [
    ['modelId', model.id],
    ['clientRequestId', requestId],
    ['prompt', (runPrompt(graph, node) || standIn) + ground],
    ['imageOperation', operation],
    ['layerMaxImages', layerMaxImages?.toString()],
    ['imageBackground', background],
    ['canvasEditMode', editMode],
    ['aspectRatio', nodeAspect(node, model)],
    ['resolution', nodeResolution(node, model)],
    ['quantity', String(orderedCount(graph, node))],
    ['videoInputMode', isVideo ? (hasModes ? videoModeOf(node) : 'frames') : undefined],
    ['videoQuality', (hasModes && dataText(node, 'videoQuality')) || undefined],
    ['imageQuality', dataText(node, 'imageQuality') || undefined],
  ]
}

type Read = (assetId: Id, failure: string) => Promise<Blob>

const unreadable = '接入图像无法读取，请重新关联'

const readImages = (read: Read, assetIds: readonly Id[]): Promise<File[]> =>
  Promise.all(assetIds.map(async id => pictureFile(await read(id, unreadable), id)))

async function appendImages(form: FormData, read: Read, assetIds: readonly Id[]): Promise<void> {
  for (const file of await readImages(read, assetIds)) form.append('referenceFiles', file)
}

async function readVideo(read: Read, assetId: Id): Promise<File> {
  const video = await read(assetId, '参考视频无法读取，请重新关联')
  const type = video.type || 'video/mp4'
  if (!type.startsWith('video/')) throw new Error('视频参考端口只接受视频文件')
  const [subtype] = type.slice('video/'.length).split(';')
  return new File([video], `${assetId}.${subtype || 'mp4'}`, { type })
}
