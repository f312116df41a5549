import type { ChangedPart } from '../../api/assets'
import type { Margins } from '../../model/edits/expand-layout'
import type { EditAnnotation, ImageSelection } from '../../model/edits/selection'
import { hasSameShape, type Size } from '../../model/geometry/box'
import type { Box, Point } from '../../model/types'
import { blendThroughMask } from '../../pixels/blend'
import { rasterizeSelection, selectionMask } from '../../pixels/draw-stroke'
import { removeDrift } from '../../pixels/drift'
import { fadeInwards, featherMask, featherPreview } from '../../pixels/feather'
import { joinSoftly } from '../../pixels/join'
import {
  cutMask,
  greyPixels,
  type Mask,
  readMask,
  resizeMask,
  selectedBox,
  tint,
} from '../../pixels/mask'
import { outpaintFrame, outpaintInstruction } from '../../pixels/outpaint-frame'
import { findShift, moveBack } from '../../pixels/shift'
import type { DrawnFrame } from '../outpaint'
import { decode, fill, makeSurface, pixelsToPng, readPixels, toPlainPng, toPng } from './surface'

/** What the worker can do. Pictures come and go as files, so nothing of them stays behind. */

const mark = '#e34e42'

/** The picture with a numbered disc at every mark. */
export async function drawMarks(
  source: Blob,
  size: Size,
  annotations: readonly EditAnnotation[],
): Promise<Blob> {
  const context = makeSurface(size)
  fill(context, await decode(source))
  const radius = Math.max(18, Math.min(size.width, size.height) * 0.028)
  const disc = ({ x, y }: Point, share: number) => {
    context.beginPath()
    context.arc(x, y, radius * share, 0, 2 * Math.PI)
  }
  context.font = `600 ${Math.max(16, radius * 1.05)}px sans-serif`
  context.textAlign = 'center'
  context.textBaseline = 'middle'
  context.lineWidth = Math.max(3, radius * 0.16)
  context.strokeStyle = mark
  for (const annotation of annotations) {
    const { x, y, index } = annotation
    disc(annotation, 1)
    context.fillStyle = '#fff'
    context.fill()
    context.stroke()
    disc(annotation, 0.72)
    context.fillStyle = mark
    context.fill()
    context.fillStyle = '#fff'
    context.fillText(String(index), x, y)
  }
  return toPlainPng(context)
}

/**
 * A selection as a black-and-white picture without the black around it, its place in the whole mask, and the box around it as
 * `findSelected` gives it. Throws when nothing is selected.
 */
export async function drawSelection(
  size: Size,
  selection: ImageSelection,
  marks: readonly Point[] = [],
): Promise<{ mask: Blob; place: ChangedPart; selected: Box }> {
  const whole = selectionMask(size, selection, marks)
  const box = boxOf(whole)
  const mask = await pixelsToPng(greyPixels(cutMask(whole, box)), box)
  return { mask, place: { of: size, x: box.x, y: box.y }, selected: sharesOf(box, size) }
}

/** The box around all that a stored mask selects, in parts of the picture's sides. To the pixel: strokes may be thin. */
export async function findSelected(mask: Blob): Promise<Box> {
  const picture = await decode(mask, '蒙版无法读取')
  const size = { width: picture.width, height: picture.height }
  return sharesOf(boxOf(readMask(readPixels(picture, size), size, 'red')), size)
}

function boxOf(mask: Mask): Box {
  const box = selectedBox(mask)
  if (!box) throw new Error('蒙版中没有选区')
  return box
}

const sharesOf = (box: Box, { width, height }: Size): Box => ({
  x: box.x / width,
  y: box.y / height,
  width: box.width / width,
  height: box.height / height,
})

/** A layer for the editor that shows where a selection fades. The caller closes it. */
export async function previewFeather(
  size: Size,
  selection: ImageSelection,
  featherPercent: number,
): Promise<ImageBitmap> {
  const mask = rasterizeSelection(size, selection)
  const pixels = featherPreview(mask, featherMask(mask, featherPercent))
  return createImageBitmap(new ImageData(pixels, size.width, size.height))
}

/** A mask as a black-and-white picture of another size. */
export async function exportMask(mask: Mask, size: Size): Promise<Blob> {
  return pixelsToPng(greyPixels(resizeMask(mask, size)), size)
}

const storedMask = async (mask: Blob, size: Size) =>
  readMask(readPixels(await decode(mask), size), size, 'red')

/** A stored mask as models take it: see-through where they may paint. */
export async function makeNativeMask(mask: Blob, size: Size): Promise<Blob> {
  const white = tint(await storedMask(mask, size), [255, 255, 255], { isInverted: true })
  return pixelsToPng(white, size)
}

/** The picture with a red veil over what a mask selects, for models that take no masks. */
export async function drawVeil(source: Blob, mask: Blob, size: Size): Promise<Blob> {
  const red = tint(await storedMask(mask, size), [235, 50, 50], { opacity: 0.4 })
  const context = makeSurface(size)
  fill(context, await decode(source))
  const veil = await createImageBitmap(new ImageData(red, size.width, size.height))
  fill(context, veil)
  return toPlainPng(context)
}

/** The source with what a mask selects of the edited picture, softly joined. */
export async function composeErase(
  source: Blob,
  edited: Blob,
  mask: Blob,
  size: Size,
  featherPercent: number,
): Promise<Blob> {
  const [original, result] = await Promise.all([decode(source), decode(edited)])
  if (original.width !== size.width || original.height !== size.height) {
    throw new Error('原图尺寸已变化，请重新编辑')
  }
  if (!hasSameShape(result, size)) {
    throw new Error('模型返回的画幅与原图不一致，无法安全对齐，请调整模型后重新生成')
  }
  const context = makeSurface(size)
  fill(context, original)
  const { width, height } = size
  const pixels = context.getImageData(0, 0, width, height)
  const selected = await storedMask(mask, size)
  const modelPixel = width / result.width
  const painted = readPixels(result, size)
  const shift = findShift(pixels.data, painted, selected, modelPixel)
  if (shift) moveBack(painted, width, { x: 0, y: 0, width, height }, shift)
  removeDrift(pixels.data, painted, selected)
  const soft = featherMask(selected, featherPercent)
  if (soft !== selected) joinSoftly(pixels.data, painted, selected, soft, modelPixel)
  blendThroughMask(pixels.data, painted, soft)
  context.putImageData(pixels, 0, 0)
  return toPlainPng(context)
}

/** Puts an edited region back into what lies around it, with soft edges. */
export async function stitchRegion(
  source: Blob,
  answer: Blob,
  rect: Box,
  featherPercent: number,
): Promise<Blob> {
  const [original, patch] = await Promise.all([
    decode(source, '原图尺寸无效'),
    decode(answer, '局部拼贴失败'),
  ])
  const size = { width: original.width, height: original.height }
  const { x, y, width, height } = rect
  if (x + width > size.width || y + height > size.height) {
    throw new Error('选区超出当前原图尺寸，请重新框选区域')
  }
  if (!hasSameShape(patch, rect)) {
    throw new Error('模型返回的画幅与选区不一致，结果已保留，未拼贴')
  }
  const context = makeSurface(size)
  fill(context, original)
  const region = rasterizeSelection(size, { tool: 'rectangle', rect, strokes: [] })
  const pixels = context.getImageData(0, 0, size.width, size.height)
  const layer = makeSurface(size)
  layer.drawImage(patch, x, y, width, height)
  const edited = layer.getImageData(0, 0, size.width, size.height).data
  const inside = insideOf(region)
  const shift = findShift(pixels.data, edited, inside, width / patch.width)
  patch.close()
  if (shift) moveBack(edited, size.width, rect, shift)
  removeDrift(pixels.data, edited, inside, fadeInwards(region, 0.5))
  blendThroughMask(pixels.data, edited, featherMask(region, featherPercent), true)
  context.putImageData(pixels, 0, 0)
  return toPlainPng(context)
}

/** What lies well inside of an edited region. Around it the edit is to look like the source. */
function insideOf(region: Mask): Mask {
  const { data } = fadeInwards(region, 0.05)
  return { ...region, data: data.map(share => (share === 255 ? 255 : 0)) }
}

/** A picture with empty space around it; see `buildOutpaintFrame`. */
export async function drawOutpaintFrame(
  source: Blob,
  margins: Margins,
  resolution?: string,
  featherPercent?: number,
): Promise<DrawnFrame> {
  const picture = await decode(source, '扩图原图无法读取')
  const size = { width: picture.width, height: picture.height }
  const frame = outpaintFrame(size, margins, resolution, featherPercent)
  const context = makeSurface(frame)
  context.fillStyle = '#f0f0f0'
  context.fillRect(0, 0, frame.width, frame.height)
  const { image, kept } = frame
  context.drawImage(picture, image.x, image.y, image.width, image.height)
  picture.close()
  const mask = makeSurface(frame)
  mask.fillStyle = '#fff'
  mask.fillRect(kept.x, kept.y, kept.width, kept.height)
  return {
    image: toPlainPng(context),
    mask: await toPng(mask),
    aspectRatio: `${frame.width}:${frame.height}`,
    instruction: outpaintInstruction(frame),
  }
}

/** Pictures of one size laid over each other, the first at the bottom. */
export async function flatten(layers: readonly Blob[], size: Size): Promise<Blob> {
  const context = makeSurface(size)
  for (const layer of layers) fill(context, await decode(layer))
  return toPlainPng(context)
}
