import type { Size } from '../geometry/box'
import type { ImageMark } from '../nodes/image-marks'
import type { AssistantMessage, Id } from '../types'
import { isSmallTalk } from './intent'

/** How an edit at marked places is told to a model, and read again out of an old message. */

const onlyThis = /只修改第 \d+ 张图，其他图片仅供参考。/

const unnamed = '此处'

/** What follows the user's words. `place` counts the attached pictures from 1. */
export function marksText(marks: readonly ImageMark[], place: number, size?: Size): string {
  const sentences = [
    `只修改第 ${place} 张图，其他图片仅供参考。`,
    size && `原图尺寸为 ${size.width}×${size.height}。`,
    '坐标从原图左上角起算，向右、向下为正，单位为像素。',
    '保持其他区域不变，不要画出标记或坐标。',
  ]
  const lines = marks.map(
    ({ label, x, y, edit = '' }, at) => `标记 ${at + 1}：${label || unnamed}（${x},${y}）${edit}`,
  )
  return ['', sentences.filter(Boolean).join(''), ...lines].join('\n')
}

/** The same for the user's eyes: without what only a model needs to know. */
export const readableWish = (content: string): string =>
  content
    .split('\n')
    .filter(line => !onlyThis.test(line))
    .map(line => line.replace(/^(标记 \d+：.*?)（\d+,\d+）/, '$1　'))
    .join('\n')

const markLine = /^标记 (\d+)：(.*?)（(\d+),(\d+)）([\s\S]*)$/
const noName: readonly string[] = [unnamed, '此处物体', '未命名']

/** Marks with the requests that were made for the same places in the last edit of this node. */
export function restoreRequests(
  marks: readonly ImageMark[],
  messages: readonly AssistantMessage[],
  nodeId: Id,
): ImageMark[] {
  const last = messages.findLast(
    ({ role, references, content }) =>
      role === 'user' &&
      references?.markedEdit?.nodeId === nodeId &&
      onlyThis.test(content) &&
      content.includes('\n标记 1：'),
  )
  const lines = last?.content.split(/\n(?=标记 \d+：)/) ?? []
  const requests = lines.flatMap(line => {
    const [, number, label, x, y, edit] = markLine.exec(line) ?? []
    return number ? [{ number: Number(number), label, x: Number(x), y: Number(y), edit }] : []
  })
  return marks.map((mark, at) => {
    const old = requests.find(
      ({ number, x, y }) => number === at + 1 && x === mark.x && y === mark.y,
    )
    if (!old?.edit || mark.edit) return mark
    const label = mark.label || noName.includes(old.label) ? mark.label : old.label
    return { ...mark, edit: old.edit, label }
  })
}

const asksBack =
  /[?？]|怎么|如何|为什么|是什么|能否|是否|建议|分析|解释|识别|描述一下|看看|请问|生成提示词|(?:吗|呢)[。！!]*$|(?:别|不要|不用|暂不)(?:直接)?(?:生成|改图|修改|执行)/

/** Whether a model has to read these words first; a plain edit is planned without a call. */
export const needsAnswer = (texts: readonly string[]): boolean =>
  texts.some(text => isSmallTalk(text) || asksBack.test(text))
