import type { BoardItem } from '../document/board-schema'
import { boundsOf } from '../geometry/box'
import type { Box } from '../types'
import { fitArea, pictureSize } from './selection'

export type EditRegion = NonNullable<BoardItem['editRegions']>[number]

export const maxRegions = 12
export const unknownLabel = '未识别内容'

/** Of the numbers on the picture and in the list, in turn. */
const colours = [
  '#55b6ff',
  '#c38bff',
  '#ffb65c',
  '#6fd5a4',
  '#ff7b9e',
  '#75d9e5',
  '#dcde69',
  '#a4b4ff',
  '#e6a879',
  '#89df74',
  '#d582c9',
  '#95b7ca',
]

export const regionColour = (index: number): string => colours[index % colours.length]

export const isUnnamed = ({ label }: EditRegion): boolean =>
  /^(|未识别内容|(对象|主体|区域)\s*\d*)$/.test(label.trim())

/** What a model is told: a line for each region, then the request for all of it. */
export function precisionRequest(regions: readonly EditRegion[], general: string): string {
  const lines = regions.map(
    (region, i) =>
      `${i + 1}. ${isUnnamed(region) ? `对象 ${i + 1}` : region.label}：${region.instruction.trim() || '按整体要求修改'}`,
  )
  return [...lines, general.trim()].filter(Boolean).join('\n')
}

/** The part of the picture that an edit is about; all of it when nothing is selected. */
export function editArea(item: BoardItem): Box {
  const boxes = [item.selection, ...(item.editRegions ?? []).map(({ box }) => box)]
  const size = pictureSize(item)
  const bounds = boundsOf(boxes.filter(box => box !== undefined))
  return bounds ? fitArea(bounds, size) : { x: 0, y: 0, ...size }
}
