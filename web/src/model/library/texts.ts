import { CanvasLimits } from '../limits'
import { characterCount, cutText } from '../text'

export const sharedTextLimits = {
  title: 120,
  author: 40,
  prompt: CanvasLimits.promptLength,
  tags: 300,
} as const

const tagLimits = { count: 12, length: 32 }
const promptTitleLength = 48

/** The name of a prompt that was given none: its first two sentences or lines. */
export function promptTitle(prompt: string): string {
  const title = prompt
    .trim()
    .split(/(?<=[。！？!?])|(?<=\.)(?=\s)|[\r\n]+/)
    .filter(piece => piece.trim())
    .slice(0, 2)
    .join(' ')
    .replace(/\s+/g, ' ')
    .replace(/([。！？]) /g, '$1')
    .trim()
  const short = cutText(title, promptTitleLength)
  return short === title ? title : `${short}…`
}

/** Throws the message for the user. */
export function checkedPrompt(text: string): string {
  const prompt = text.trim()
  if (!prompt) throw new Error('提示词不能为空')
  const most = sharedTextLimits.prompt
  if (characterCount(prompt) > most) throw new Error(`提示词不能超过 ${most} 字`)
  return prompt
}

/** The tags in a text that separates them by commas. Throws the message for the user. */
export function parseTags(text: string): string[] {
  const parts = text.split(/[,，、]/).map(part => part.trim())
  const tags = [...new Set(parts.filter(Boolean))]
  if (tags.length > tagLimits.count) throw new Error('最多可添加 12 个标签')
  if (tags.some(tag => characterCount(tag) > tagLimits.length)) {
    throw new Error('每个标签不能超过 32 字')
  }
  return tags
}
