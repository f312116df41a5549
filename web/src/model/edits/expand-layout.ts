import type { Size } from '../geometry/box'
import type { CropHandle } from '../geometry/crop'
import { CanvasLimits, clamp, maxPixels } from '../limits'
import { ratios } from '../media/aspects'
import { dataNumber, dataText, type NodeData } from '../nodes/node-data'
import type { DataflowNode, Point } from '../types'

/** How far a picture grows at each side, in its own pixels. */
export interface Margins {
  left: number
  right: number
  top: number
  bottom: number
}

export const maxMargin = 4096

/** The frame that a picture is enlarged to. */
export interface ExpandLayout extends Point {
  margins: Margins
  /** The ratio that the frame keeps; free when absent. */
  preset?: string
}

export const closedLayout: ExpandLayout = {
  margins: { left: 0, right: 0, top: 0, bottom: 0 },
  x: 0,
  y: 0,
}

const wholeMargin = (value = 0) =>
  Number.isFinite(value) ? clamp(Math.round(value), 0, maxMargin) : 0

export function readExpandLayout(node: DataflowNode): ExpandLayout {
  const place = (value = 0) =>
    clamp(Number.isFinite(value) ? value : 0, -CanvasLimits.coordinate, CanvasLimits.coordinate)
  return {
    margins: {
      left: wholeMargin(dataNumber(node, 'expandLeft')),
      right: wholeMargin(dataNumber(node, 'expandRight')),
      top: wholeMargin(dataNumber(node, 'expandTop')),
      bottom: wholeMargin(dataNumber(node, 'expandBottom')),
    },
    x: place(dataNumber(node, 'expandX')),
    y: place(dataNumber(node, 'expandY')),
    preset: dataText(node, 'expandPreset') || undefined,
  }
}

export const expandLayoutData = ({ margins, x, y, preset }: ExpandLayout): NodeData => ({
  expandLeft: margins.left,
  expandRight: margins.right,
  expandTop: margins.top,
  expandBottom: margins.bottom,
  expandX: x,
  expandY: y,
  expandPreset: preset ?? null,
})

export interface ExpandPreset {
  value: string
  label: string
  group?: '横版' | '竖版'
  /** Width by height. */
  ratio: number
}

export const expandPresets: readonly ExpandPreset[] = ratios.flatMap(({ id, label, value }) => {
  const preset = (name: string, text: string, ratio: number): ExpandPreset => ({
    value: name,
    label: text,
    ratio,
    ...(ratio !== 1 && { group: ratio > 1 ? '横版' : '竖版' }),
  })
  if (value === 1) return [preset(id, label, 1)]
  const turned = label === id ? id.split(':').reverse().join(':') : label
  return [preset(id, label, value), preset(`${id}-flip`, turned, 1 / value)]
})

const ratioOf = ({ preset }: ExpandLayout): number | undefined =>
  expandPresets.find(({ value }) => value === preset)?.ratio

export const targetSize = (
  { width, height }: Size,
  { left, right, top, bottom }: Margins,
): Size => ({
  width: width + left + right,
  height: height + top + bottom,
})

export const isExpanded = ({ margins }: ExpandLayout): boolean =>
  Object.values(margins).some(margin => margin > 0)

/** Parts what is added along one dimension, as evenly as the two sides stood before. */
function part(total: number, before = 0, after = 0): [number, number] {
  const first = clamp(
    Math.round((total + before - after) / 2),
    Math.max(0, total - maxMargin),
    Math.min(total, maxMargin),
  )
  return [first, total - first]
}

/** Moves the picture inside the frame, as far as the frame reaches. */
export function movePicture(layout: ExpandLayout, by: Point): ExpandLayout {
  const { left, right, top, bottom } = layout.margins
  const shift = (wanted: number, before: number, after: number) =>
    clamp(
      Math.round(wanted),
      Math.max(-before, after - maxMargin),
      Math.min(after, maxMargin - before),
    )
  const [x, y] = [shift(by.x, left, right), shift(by.y, top, bottom)]
  return {
    ...layout,
    margins: { left: left + x, right: right - x, top: top + y, bottom: bottom - y },
    x: layout.x + x,
    y: layout.y + y,
  }
}

/** Moves a side or corner of the frame, in pixels of the picture. With a preset the other dimension follows. */
export function resizeExpansion(
  layout: ExpandLayout,
  handle: CropHandle,
  by: Point,
  picture: Size,
): ExpandLayout {
  const { left, right, top, bottom } = layout.margins
  const ratio = ratioOf(layout)
  if (ratio) return resizeToRatio(layout, handle, by, picture, ratio)
  const margins = {
    left: handle.x < 0 ? wholeMargin(left - by.x) : left,
    right: handle.x > 0 ? wholeMargin(right + by.x) : right,
    top: handle.y < 0 ? wholeMargin(top - by.y) : top,
    bottom: handle.y > 0 ? wholeMargin(bottom + by.y) : bottom,
  }
  return { ...layout, margins }
}

function resizeToRatio(
  layout: ExpandLayout,
  handle: CropHandle,
  by: Point,
  picture: Size,
  ratio: number,
): ExpandLayout {
  const { left, right, top, bottom } = layout.margins
  const across = handle.x * by.x
  const down = handle.y * by.y * ratio
  const change = Math.abs(across) >= Math.abs(down) ? across : down
  if (change === 0) return layout

  // What lies opposite the moved sides stays; a dimension that is not moved may grow at both sides.
  const fixedWidth = handle.x === 0 ? 0 : handle.x < 0 ? right : left
  const fixedHeight = handle.y === 0 ? 0 : handle.y < 0 ? bottom : top
  const roomAcross = maxMargin * (handle.x === 0 ? 2 : 1)
  const roomDown = maxMargin * (handle.y === 0 ? 2 : 1)
  const least = Math.max(
    picture.width + fixedWidth,
    Math.round((picture.height + fixedHeight) * ratio),
  )
  const most = Math.min(
    picture.width + fixedWidth + roomAcross,
    Math.floor((picture.height + fixedHeight + roomDown) * ratio),
    Math.floor(Math.sqrt(maxPixels * ratio)),
  )
  if (most < least) return layout
  let width = clamp(Math.round(picture.width + left + right + change), least, most)
  if (width * Math.round(width / ratio) > maxPixels) width -= 1
  const addedAcross = width - picture.width
  const addedDown = Math.round(width / ratio) - picture.height
  if (width < least || addedDown < fixedHeight) return layout

  const parted = (
    side: number,
    total: number,
    fixed: number,
    before: number,
    after: number,
  ): [number, number] => {
    if (side === 0) return part(total, before, after)
    return side < 0 ? [total - fixed, fixed] : [fixed, total - fixed]
  }
  const [newLeft, newRight] = parted(handle.x, addedAcross, fixedWidth, left, right)
  const [newTop, newBottom] = parted(handle.y, addedDown, fixedHeight, top, bottom)
  return {
    ...layout,
    margins: { left: newLeft, right: newRight, top: newTop, bottom: newBottom },
  }
}

/** The smallest frame of a ratio around the picture; without a preset the frame stays and becomes free. */
export function choosePreset(
  layout: ExpandLayout,
  picture: Size,
  preset: string | undefined,
): ExpandLayout {
  const ratio = ratioOf({ ...layout, preset })
  if (!ratio) return { ...layout, preset: undefined }
  const width = Math.max(picture.width, Math.round(picture.height * ratio))
  const height = Math.max(picture.height, Math.round(picture.width / ratio))
  const added = { width: width - picture.width, height: height - picture.height }
  if (Math.max(added.width, added.height) > 2 * maxMargin || width * height > maxPixels) {
    throw new Error('这个比例超出可扩展范围')
  }
  const [left, right] = part(added.width)
  const [top, bottom] = part(added.height)
  return { margins: { left, right, top, bottom }, x: 0, y: 0, preset }
}
