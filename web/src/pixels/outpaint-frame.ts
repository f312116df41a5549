import { type Margins, maxMargin, targetSize } from '../model/edits/expand-layout'
import type { Size } from '../model/geometry/box'
import { clamp, maxPixels } from '../model/limits'
import type { Box } from '../model/types'

export interface OutpaintFrame extends Size {
  /** Where the picture lies in the frame. */
  image: Box
  /** The part of it that stays as it is; the rest blends into what is added. */
  kept: Box
}

/** The sizes that the models make. */
const presets: readonly Size[] = [
  { width: 1024, height: 1024 },
  { width: 1536, height: 1024 },
  { width: 1024, height: 1536 },
]

/** How far the picture blends into what is added, in its own pixels. */
export function featherWidth({ width, height }: Size, percent?: number): number {
  const side = Math.min(width, height)
  if (percent === undefined) return clamp(Math.floor(side / 8), 1, 40)
  return clamp(Math.floor((side * clamp(percent, 0, 25)) / 100), 0, 128)
}

/** How many times as wide and high as a preset the frame is: no model makes more of 4K. */
function detailOf(resolution: string): number {
  const wanted = Number.parseFloat(resolution)
  return wanted > 0 ? clamp(wanted, 1, 2.5) : 1
}

/**
 * The frame of an enlarged picture. With a resolution it is scaled into the nearest shape that the models make, as fine as
 * they paint at it, with soft edges around the picture.
 */
export function outpaintFrame(
  image: Size,
  margins: Margins,
  resolution?: string,
  featherPercent?: number,
): OutpaintFrame {
  const { left, right, top, bottom } = margins
  const sides = [left, right, top, bottom]
  const isValid = sides.every(side => Number.isInteger(side) && side >= 0 && side <= maxMargin)
  if (!isValid || sides.every(side => side === 0)) throw new Error('扩图范围应在 0–4096 像素之间')
  const { width, height } = targetSize(image, margins)
  if (width * height > maxPixels) throw new Error('扩图后画面过大，请缩小扩展范围')
  if (resolution === undefined) {
    const placed = { x: left, y: top, width: image.width, height: image.height }
    return { width, height, image: placed, kept: placed }
  }

  const distance = (size: Size) => Math.abs(Math.log(size.width / size.height / (width / height)))
  const preset = presets.reduce((best, size) => (distance(size) < distance(best) ? size : best))
  const presetScale = Math.min(preset.width / width, preset.height / height)
  // A small picture gains nothing in a large frame.
  const detail = Math.min(detailOf(resolution), Math.max(1, 1 / presetScale))
  const frame = {
    width: Math.round(preset.width * detail),
    height: Math.round(preset.height * detail),
  }
  const scale = Math.min(frame.width / width, frame.height / height)
  const scaled = (length: number) => Math.max(1, Math.round(length * scale))
  const placed = {
    x: Math.floor((frame.width - scaled(width)) / 2) + Math.round(left * scale),
    y: Math.floor((frame.height - scaled(height)) / 2) + Math.round(top * scale),
    width: scaled(image.width),
    height: scaled(image.height),
  }
  const feather = featherWidth(image, featherPercent) * scale
  const inset = (margin: number) => (margin > 0 ? feather : 0)
  const kept = {
    x: placed.x + inset(left),
    y: placed.y + inset(top),
    width: placed.width - inset(left) - inset(right),
    height: placed.height - inset(top) - inset(bottom),
  }
  return { ...frame, image: placed, kept }
}

/** Tells a model without masks what to do with the frame. */
export function outpaintInstruction({ width, height, image }: OutpaintFrame): string {
  const place = `x=${image.x}, y=${image.y}, width=${image.width}, height=${image.height}`
  return `请扩展第一张图，补全原图周围的留白。输入画面为 ${width}×${height}，原图位于 ${place}。保持原图内容、位置、比例不变，输出完整画幅，不要裁剪，留白处自然衔接原图。`
}
