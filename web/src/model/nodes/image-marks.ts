import type { Size } from '../geometry/box'
import { clamp } from '../limits'
import { characterCount } from '../text'
import type { Box, DataflowNode, Id, Point } from '../types'
import { dataText, withData } from './node-data'

/** A numbered place on a picture, in its own pixels, for which something is asked. */
export interface ImageMark extends Point {
  id: string
  assetId: Id
  label: string
  /** Nobody typed the label: a model gave it. */
  autoLabel?: boolean
  edit?: string
}

export const maxMarks = 40
export const markLabelLength = 48
const storedLength = 50_000

function isMark(value: unknown): value is ImageMark {
  const { id, assetId, x, y, label, edit } = (value ?? {}) as Record<string, unknown>
  const isPixel = (place: unknown) => Number.isInteger(place) && (place as number) >= 0
  return (
    typeof id === 'string' &&
    id !== '' &&
    typeof assetId === 'string' &&
    isPixel(x) &&
    isPixel(y) &&
    typeof label === 'string' &&
    (edit === undefined || typeof edit === 'string')
  )
}

/** All marks of a node. What is stored may be damaged; it then counts as nothing. */
function storedMarks(node: DataflowNode): ImageMark[] {
  try {
    const marks = JSON.parse(dataText(node, 'localImageMarks') || '[]')
    return Array.isArray(marks) ? marks.filter(isMark) : []
  } catch {
    return []
  }
}

/** The marks on one of a node's pictures. */
export const marksOf = (node: DataflowNode, assetId: Id): ImageMark[] =>
  storedMarks(node)
    .filter(mark => mark.assetId === assetId)
    .slice(0, maxMarks)

/** The node with other marks on one of its pictures. Throws when they have become too long to be stored. */
export function withMarks(node: DataflowNode, assetId: Id, marks: ImageMark[]): DataflowNode {
  const others = storedMarks(node).filter(mark => mark.assetId !== assetId)
  const all = [...others, ...marks]
  const text = all.length > 0 ? JSON.stringify(all) : null
  if (text && characterCount(text) > storedLength) {
    throw new Error('标记内容过长，请缩短修改要求')
  }
  return withData(node, { localImageMarks: text })
}

/**
 * The pixel of a picture below a pointer. The picture lies in the middle of `frame`, as large as it fits there;
 * beside it there is none.
 */
export function pixelAt(pointer: Point, frame: Box, picture: Size): Point | undefined {
  const scale = Math.min(frame.width / picture.width, frame.height / picture.height)
  const x = (pointer.x - frame.x - (frame.width - picture.width * scale) / 2) / scale
  const y = (pointer.y - frame.y - (frame.height - picture.height * scale) / 2) / scale
  if (x < 0 || y < 0 || x > picture.width || y > picture.height) return undefined
  return {
    x: clamp(Math.round(x), 0, picture.width - 1),
    y: clamp(Math.round(y), 0, picture.height - 1),
  }
}
