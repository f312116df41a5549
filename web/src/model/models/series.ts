import { imageSeriesLabels, isImageKind, isVideoKind } from '../nodes/kinds'
import type { ImageSeries, NodeKind } from '../types'
import { type MediaKind, type ModelEntry, mediaKindOf } from './catalog'

export type ClassifiedSeries = ImageSeries | 'image-tools' | 'other'

type Rule<T> = readonly [RegExp, T]

const protocolSeries: Readonly<Record<string, ImageSeries>> = {
  'google-v1beta-image': 'nano-banana',
  'google-interactions-image': 'nano-banana',
  'bfl-flux2-image': 'flux',
  'volcengine-seedream-image': 'seedream',
  'minimax-h3-image': 'minimax',
}

const nameRules: readonly Rule<ImageSeries>[] = [
  [/luma[\s_-]*uni|\buni[\s_-]*1\b/i, 'luma'],
  [/flux/i, 'flux'],
  [/ideogram/i, 'ideogram'],
  [/recraft/i, 'recraft'],
  [/kling[\s_-]*image/i, 'kling'],
  [/\bad[\s_-]edit\b/i, 'adai'],
  [/qwen[\s_-]*image/i, 'qwen'],
]

const toolProtocol = /^(?:dashscope-image-|fal-ai-|adai-)/

const looseRules: readonly Rule<ClassifiedSeries>[] = [
  [/(?:mid[\s_-]*journey|\bmj[\s_-]*v?\d)/i, 'midjourney'],
  [/banana|香蕉|gemini|google-v1beta/i, 'nano-banana'],
  [/seedream|即梦/i, 'seedream'],
  [/minimax|hailuo|海螺|\bh3\b/i, 'minimax'],
  [
    /dashscope|wanx|qwen[\s_-]*image|adai|fal-ai|florence|sam-3|扩图|超清|超分|抠图|图像编辑|image[\s_-]*(?:outpaint|inpaint|super[\s_-]*resolution)/i,
    'image-tools',
  ],
  [/gpt[\s_-]*image|openai|image[-_ ]?[12]/i, 'openai'],
]

const joined = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(' ')

const firstMatch = <T>(rules: readonly Rule<T>[], text: string) =>
  rules.find(([pattern]) => pattern.test(text))?.[1]

/** The family of an image model, guessed from its protocol and names. The first rule that fits wins. */
export function classifyImageSeries(model: ModelEntry): ClassifiedSeries {
  const { id, label, upstreamModelId, templateId } = model
  const protocol = (model.providerProtocol || model.protocol || '').toLowerCase()
  const named =
    protocolSeries[protocol] ?? firstMatch(nameRules, joined(upstreamModelId, id, label))
  if (named) return named
  if (toolProtocol.test(protocol)) return 'image-tools'
  const loose = firstMatch(looseRules, joined(id, label, upstreamModelId, templateId))
  if (loose) return loose
  return !upstreamModelId && protocol.startsWith('openai-v1-') ? 'openai' : 'other'
}

/** The series under which nodes offer a model; undefined when no node can use it. */
export function modelSeries(model: ModelEntry): string | undefined {
  const media = mediaKindOf(model)
  if (model.capabilities?.length && !model.capabilities.includes(media)) return undefined
  if (model.series) return model.series
  if (media === 'video') {
    const name = joined(model.id, model.label, model.upstreamModelId)
    return /seedance|jimeng|dreamina|即梦|豆包/i.test(name) ? 'seedance-2.5' : 'minimax-h3'
  }
  const series = classifyImageSeries(model)
  return Object.hasOwn(imageSeriesLabels, series) ? series : undefined
}

export function kindOfSeries(media: MediaKind, series: string): NodeKind {
  if (media === 'video') return series === 'seedance-2.5' ? 'ai-video-dreamina' : 'ai-video-minimax'
  return Object.hasOwn(imageSeriesLabels, series)
    ? `ai-image-${series as ImageSeries}`
    : 'ai-image-openai'
}

/** Undefined for nodes that make neither images nor videos. */
export function seriesOfKind(kind: NodeKind): string | undefined {
  if (isImageKind(kind)) return kind.slice('ai-image-'.length)
  if (!isVideoKind(kind)) return undefined
  return kind === 'ai-video-dreamina' ? 'seedance-2.5' : 'minimax-h3'
}

export function mediaOfKind(kind: NodeKind): MediaKind | undefined {
  if (isImageKind(kind)) return 'image'
  return isVideoKind(kind) ? 'video' : undefined
}

const seriesNames: Readonly<Record<string, string>> = {
  openai: 'Image2 系列',
  'nano-banana': 'Nano Banana',
  seedream: 'Seedream',
  minimax: 'MiniMax H3 Image',
  adai: 'AD 系列',
  qwen: 'Qwen 系列',
  midjourney: 'Midjourney 系列',
  luma: 'Luma',
  flux: 'Flux',
  ideogram: 'Ideogram',
  recraft: 'Recraft',
  kling: 'Kling Image',
  'image-tools': '图像编辑与增强',
  other: '其他图片模型',
}

/** What lists of models call a series of image models; on the canvas the shorter `imageSeriesLabels` stand. */
export const imageSeriesName = (series: string): string => seriesNames[series] ?? series
