import type { Size } from '../geometry/box'
import { characterCount, cutText } from '../text'
import type { Box } from '../types'
import type { EditAnnotation } from './selection'

/** What models are told beside the pictures of an edit. */

export const longestDescription = 6400

const percent = (place: number, whole: number) => `${Math.round((place / whole) * 100)}%`

/** The user's request with what is asked for at each mark. */
export function annotationPrompt(
  description: string,
  annotations: readonly EditAnnotation[],
  { width, height }: Size,
): string {
  const marks = annotations.map(
    ({ index, x, y, note }) =>
      `标记 ${index}（${percent(x, width)}, ${percent(y, height)}）：${note.trim() || '按整体要求处理'}`,
  )
  const heading = '按编号处理图中标记，并去掉标记图形：'
  const lines = marks.length > 0 ? [description.trim(), heading, ...marks] : [description]
  const prompt = lines.join('\n').trim()
  if (characterCount(prompt) > longestDescription) {
    throw new Error('修改要求过长，请精简标记说明或整体要求')
  }
  return prompt
}

export interface LocalEdit extends Size {
  description: string
  annotations: readonly EditAnnotation[]
}

/** A picture that goes out with an edit: the source itself, or with its marks or the selected part drawn on it. */
export interface EditReference {
  name: string
  hasMarks: boolean
  hasVeil: boolean
}

export interface EditOrder {
  prompt: string
  references: EditReference[]
  /** The selection goes out as a mask of its own. */
  hasMask: boolean
}

/** What is sent to change objects at numbered places. A model that takes one picture gets the marked one. */
export function annotateOrder(edit: LocalEdit, referenceLimit = 1): EditOrder {
  const isMarked = edit.annotations.length > 0
  const hasBoth = isMarked && referenceLimit >= 2
  const rule =
    '编号只指示目标位置，不是修改边界。根据上下文识别并修改对应的完整对象，保留无关内容、构图、视角和比例。最终图中不得出现编号、标记或辅助线。'
  const order = hasBoth ? '第一张是待修改的原图，第二张只用来定位。' : ''
  const references: EditReference[] = []
  if (!isMarked || hasBoth) {
    references.push({ name: 'original', hasMarks: false, hasVeil: false })
  }
  if (isMarked) references.push({ name: 'locations', hasMarks: true, hasVeil: false })
  const prompt = `${order}${rule}\n${annotationPrompt(edit.description, edit.annotations, edit)}`
  return { prompt, references, hasMask: false }
}

const veiledPlace = '参考图中标记覆盖的区域，最终图片必须去掉全部标记图形'

const onlyAt = (place: string, request: string) =>
  `保持完整画幅、相机视角、物体位置和比例，只修改${place}，其余内容保持不变。${request}`

/**
 * The user's request for a selected part that no mask tells of: it lies below a veil, or within a box, in parts of the
 * picture's sides.
 */
export function selectionPrompt(request: string, box?: Box): string {
  if (!box) return onlyAt(veiledPlace, request)
  const [across, down] = [
    [box.x, box.x + box.width],
    [box.y, box.y + box.height],
  ].map(ends => ends.map(end => percent(end, 1)).join(' 至 '))
  return onlyAt(`画面中从左边起 ${across}、从上边起 ${down} 的区域`, request)
}

/** What is sent to remove what is selected. A model without masks gets the selection drawn on the picture. */
export function eraseOrder(edit: LocalEdit, hasNativeMask: boolean): EditOrder {
  const request = annotationPrompt(edit.description, edit.annotations, edit)
  return {
    prompt: onlyAt(hasNativeMask ? '蒙版指定的区域' : veiledPlace, request),
    references: [
      {
        name: hasNativeMask ? 'source' : 'selected-source',
        hasMarks: edit.annotations.length > 0,
        hasVeil: !hasNativeMask,
      },
    ],
    hasMask: hasNativeMask,
  }
}

export const layersPrompt = '识别并拆分图片中的主要元素，保留完整画幅。'

export interface Cutout extends Size {
  annotations: readonly EditAnnotation[]
  /** What is to be kept, in the user's words. */
  subject?: string
}

/** Asks for the subject on a transparent ground, or for its mask where a model cannot make that. */
export function cutoutPrompt(
  { width, height, annotations, subject = '' }: Cutout,
  isMask: boolean,
) {
  const base = isMask
    ? '为原图制作主体分割蒙版。只输出一张黑白蒙版，完整主体填纯白，背景及空隙填纯黑，只有边缘可有过渡灰度。严格对齐原图的画幅、位置和轮廓，不裁剪，不添加纹理、文字或阴影。'
    : '去除背景，只保留主体并输出透明背景 PNG；保持主体外观、位置、比例、光线和细节不变。'
  const words = subject.trim()
  if (annotations.length === 0) {
    const only = isMask ? '白色区域对应：' : '只保留以下主体：'
    return words ? `${base}\n${only}${words}` : base
  }
  const points = annotations.map(({ index, x, y }) => `标记 ${index}（${x},${y}）`).join('、')
  const kept = isMask
    ? '仅将标记点所在的完整主体填白，其余全部填黑。'
    : '只保留标记点所在的完整主体，其余区域透明。'
  return [
    base,
    `原图 ${width}×${height} 像素，以左上角为原点，坐标为（向右,向下）：${points}。`,
    `${kept}不要绘制标记、编号或坐标。`,
    ...(words ? [`主体补充说明：${words}`] : []),
  ].join('\n')
}

/** Asks to fill the frame around a picture. `frame` says where it lies, for models without masks. */
export function expandPrompt(frame: string, hasMask: boolean, description: string): string {
  const place = hasMask ? '向外扩展画面，只在蒙版内补画，蒙版包含新增区域和原图边缘过渡带。' : frame
  const seamless =
    '请连续延伸交界处的物体轮廓、纹理、光照和颜色，保持原图主体、位置和比例不变，不要留下矩形边框或接缝。'
  const wishes = cutText(description, longestDescription)
  return `${place}${seamless}${wishes ? `\n${wishes}` : ''}`
}
