import type { PicturePart } from '../../api/assets'
import {
  annotateOrder,
  cutoutPrompt,
  type EditReference,
  eraseOrder,
  expandPrompt,
  layersPrompt,
} from '../../model/edits/prompts'
import type { EditTask, ExpandTask, ImageEditTask } from '../../model/edits/tasks'
import type { Size } from '../../model/geometry/box'
import { clamp } from '../../model/limits'
import { capabilityProfile, cutoutMode } from '../../model/models/capabilities'
import type { Id } from '../../model/types'
import { maskFile } from '../masks'
import type { buildOutpaintFrame } from '../outpaint'
import { pictureFile, pngFile, readFile } from '../picture-files'
import type { workOnPicture } from '../picture-work'

export interface EditTools {
  request: typeof fetch
  assetUrl(assetId: Id, options?: { part?: PicturePart }): string
  pixels: {
    workOnPicture: typeof workOnPicture
    buildOutpaintFrame: typeof buildOutpaintFrame
    /** Undefined for a picture that does not load. */
    measure(address: string): Promise<Size | undefined>
  }
}

/** What is ordered for a task. Everything goes into it that the model needs, pictures included. */
export function editForm(tools: EditTools, task: EditTask, signal: AbortSignal): Promise<FormData> {
  if (task.mode === 'expand') return expandForm(tools, task)
  const isWhole = task.mode === 'layers' || task.mode === 'remove-bg'
  return (isWhole ? wholePictureForm : localEditForm)(tools, task, signal)
}

function formOf(task: EditTask, fields: Record<string, string | undefined>): FormData {
  const form = new FormData()
  const all = {
    modelId: task.model.id,
    clientRequestId: task.requestId,
    quantity: '1',
    resolution: task.model.defaultResolution,
    ...fields,
  }
  for (const [name, value] of Object.entries(all)) {
    if (value !== undefined) form.append(name, value)
  }
  return form
}

const shapeOf = ({ width, height }: Size) => `${width}:${height}`

/** The task as if the part that goes out was all of the picture. */
function shownPart(task: ImageEditTask): ImageEditTask {
  const { part, annotations } = task
  if (!part) return task
  const { x, y, width, height } = part
  const moved = annotations.map(mark => ({ ...mark, x: mark.x - x, y: mark.y - y }))
  return { ...task, width, height, annotations: moved }
}

/** For edits of marked or selected places. */
async function localEditForm(
  { request, assetUrl, pixels: { workOnPicture } }: EditTools,
  task: ImageEditTask,
  signal: AbortSignal,
): Promise<FormData> {
  const shown = shownPart(task)
  const { annotations } = shown
  const size = { width: shown.width, height: shown.height }
  const isErase = task.mode === 'erase'
  const order = isErase
    ? eraseOrder(shown, capabilityProfile(task.model).nativeMask)
    : annotateOrder(shown, task.model.pictures?.most)
  const unreadable = isErase ? '无法读取原图' : '原图无法读取'
  const part = task.part && { box: task.part, photo: { width: task.width, height: task.height } }
  const read = (assetId: Id, failure: string) =>
    readFile(request, assetUrl(assetId, { part }), failure, signal)
  const [source, mask] = await Promise.all([
    read(task.assetId, unreadable),
    isErase ? read(task.maskAssetId, '蒙版无法读取') : undefined,
  ])

  const draw = async ({ hasMarks, hasVeil }: EditReference): Promise<Blob> => {
    const marked = hasMarks
      ? await workOnPicture('drawMarks', [source, size, annotations], signal)
      : source
    return hasVeil && mask ? workOnPicture('drawVeil', [marked, mask, size], signal) : marked
  }
  const form = formOf(task, { aspectRatio: shapeOf(size), prompt: order.prompt })
  for (const reference of order.references) {
    form.append('referenceFiles', pictureFile(await draw(reference), reference.name))
  }
  if (order.hasMask && mask) {
    const native = await maskFile({ workOnPicture }, task.model, mask, size, signal)
    form.append('canvasNodeMask', native)
  }
  return form
}

const defaultLayers = 30

/** For edits that take a picture as it is: into layers, or off its ground. */
async function wholePictureForm(
  { request, assetUrl }: EditTools,
  task: ImageEditTask,
  signal: AbortSignal,
): Promise<FormData> {
  const isLayers = task.mode === 'layers'
  const mode = isLayers ? undefined : cutoutMode(task.model)
  if (!isLayers && !mode) throw new Error('当前模型或线路不支持抠图，请重新选择')
  const isMask = mode === 'mask'
  const layers = clamp(Math.round(task.layerMaxImages || defaultLayers), 2, 100)
  const source = await readFile(request, assetUrl(task.assetId), '原图无法读取', signal)
  const form = formOf(task, {
    aspectRatio: isMask ? 'auto' : shapeOf(task),
    imageOperation: isMask ? 'cutout-mask' : task.mode,
    prompt: isLayers
      ? layersPrompt
      : cutoutPrompt({ ...task, subject: task.cutoutSubject }, isMask),
    layerMaxImages: isLayers ? String(layers) : undefined,
    imageBackground: mode === 'parameter' ? 'transparent' : undefined,
  })
  form.append('referenceFiles', pictureFile(source, 'source'))
  return form
}

async function expandForm({ assetUrl, pixels }: EditTools, task: ExpandTask): Promise<FormData> {
  const { outpaint } = capabilityProfile(task.model)
  if (!outpaint) throw new Error('当前模型不支持扩图，请选择其他模型')
  const { margins } = task.layout
  const address = assetUrl(task.assetId)
  const { defaultResolution } = task.model
  const frame = await pixels.buildOutpaintFrame(
    address,
    margins,
    defaultResolution,
    task.featherPercent,
  )
  const form = formOf(task, {
    prompt: expandPrompt(frame.instruction, outpaint === 'mask', task.description),
    aspectRatio: frame.aspectRatio,
  })
  form.append('referenceFiles', pngFile(frame.image, 'frame.png'))
  if (outpaint === 'mask') form.append('canvasNodeMask', pngFile(frame.mask, 'mask.png'))
  return form
}
