import { CanvasLimits } from '../model/limits'
import { newId } from '../model/new-id'
import { cutText } from '../model/text'
import type { ChatMessage, Id } from '../model/types'
import { jsonBody, RequestError, requestLongJson } from './request'

const mostMessages = 40

type Said = Pick<ChatMessage, 'id' | 'role' | 'content'>

/**
 * What a model hears of a conversation: answers that follow each other as one and, when it is long, the newest messages
 * after the first wish with its answer, as a script or a brief holds to the end.
 */
function heard(messages: readonly Said[]): Said[] {
  const said: Said[] = []
  for (const message of messages) {
    const last = said.at(-1)
    if (last?.role === 'assistant' && message.role === 'assistant') {
      const content = cutText(`${last.content}\n${message.content}`, CanvasLimits.textLength)
      said[said.length - 1] = { ...last, content }
    } else said.push(message)
  }
  if (said.length <= mostMessages) return said
  const newest = said.slice(2 - mostMessages)
  // An answer without its wish would seem to belong to the first one.
  return [...said.slice(0, 2), ...newest.slice(newest[0].role === 'user' ? 0 : 1)]
}

export interface AssistantTurn {
  messages: readonly Said[]
  imageAssetIds?: readonly Id[]
  /** They are only selected: a model that sees no pictures answers without them. */
  areImagesBeside?: boolean
  modelId?: Id
  /** Asks for changes of the canvas instead of an answer in words. */
  workflow?: object
}

/** Whether a model did not want to answer; the message is what it said instead. */
export const isRefusal = (error: unknown): error is RequestError =>
  error instanceof RequestError && error.body.code === 'MODEL_REFUSED'

/** One answer to a conversation. Costs money each time. */
export async function askAssistant(
  request: typeof fetch,
  canvasId: Id,
  { messages, imageAssetIds, areImagesBeside, modelId, workflow }: AssistantTurn,
  signal?: AbortSignal,
): Promise<string> {
  const body = {
    clientRequestId: messages.at(-1)?.id,
    messages: heard(messages).map(({ role, content }) => ({ role, content })),
    imageAssetIds: imageAssetIds?.length ? imageAssetIds : undefined,
    areImagesBeside: areImagesBeside || undefined,
    modelId,
    workflow,
  }
  const { reply } = await requestLongJson<{ reply?: unknown }>(
    request,
    `/api/ai-canvases/${encodeURIComponent(canvasId)}/assistant`,
    { ...jsonBody('POST', body), signal },
    'AI 暂时无法回复，请重试',
  )
  if (typeof reply !== 'string' || !reply.trim()) throw new Error('AI 未返回内容，请重试')
  return reply
}

/** Names what lies at a pixel of a picture. Costs money each time. */
export async function labelMark(
  request: typeof fetch,
  canvasId: Id,
  place: { assetId: Id; x: number; y: number; modelId?: Id },
  signal?: AbortSignal,
): Promise<string> {
  const { label } = await requestLongJson<{ label?: unknown }>(
    request,
    `/api/ai-canvases/${encodeURIComponent(canvasId)}/dataflow-mark-label`,
    { ...jsonBody('POST', place), signal },
    '智能标记服务暂时不可用',
  )
  return typeof label === 'string' ? label.trim() : ''
}

export const promptTypes = {
  general: '通用描述',
  structured: '结构化提示词',
  'graphic-design': '平面设计',
  midjourney: 'Midjourney',
} as const

export const promptLanguages = { zh: '简体中文', en: 'English' } as const

export interface PromptStyle {
  type: string
  language: string
}

const structured = (fields: string) =>
  `按字段逐行输出，每行使用“字段名：描述”，字段依次为${fields}。`

function styleOf({ type, language }: PromptStyle): string {
  switch (type) {
    case 'structured':
      return structured(
        language === 'en'
          ? 'Subject, Scene, Composition and Viewpoint, Style, Lighting, Colors, Materials and Details'
          : '主体、场景、构图与视角、风格、光线、色彩、材质与细节',
      )
    case 'graphic-design':
      return '面向平面设计复刻，重点描述版式、视觉层级、对齐、留白、配色、字体特征、图形元素及其位置关系。需要复现的可辨认文字保留图片原文，不要编造标题、文案或字体名称；用一个完整段落表达。'
    case 'midjourney':
      return '面向 Midjourney 生成紧凑的提示词正文，用逗号分隔具体的主体、场景、构图视角、媒介风格、光线、色彩与细节。不要添加 /imagine 命令、版本号、参数或空泛的质量词。'
    default:
      return '使用自然语言写成一个完整的段落，准确描述主体、场景、构图、视角、风格、光线、色彩、材质和关键细节，不要标题。'
  }
}

/** Describes a picture in words that would make it again. */
export async function extractPrompt(
  request: typeof fetch,
  canvasId: Id,
  { assetId, modelId, style }: { assetId?: Id; modelId?: Id; style: PromptStyle },
  signal?: AbortSignal,
): Promise<string> {
  if (!assetId) throw new Error('请先连接一张图像')
  const content = [
    '请仔细分析这张图像，反推出可直接用于 AI 绘图的提示词。忠实于可见内容，不要杜撰图中没有的信息。',
    styleOf(style),
    style.language === 'en'
      ? '使用英文，字段名和描述均用英文；需要复现的图中文字保留原文。'
      : '使用简体中文；需要复现的图中文字保留原文。',
    '只输出提示词正文，不要前言、解释或 Markdown。',
  ].join('')
  const messages = [{ id: newId(), role: 'user' as const, content }]
  return askAssistant(request, canvasId, { messages, imageAssetIds: [assetId], modelId }, signal)
}
