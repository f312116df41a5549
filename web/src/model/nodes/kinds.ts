import { CanvasLimits } from '../limits'
import type {
  DataflowNode,
  Id,
  ImageSeries,
  NodeKind,
  NodeStatus,
  Point,
  VideoSeries,
} from '../types'

export type PortType = 'Text' | 'Image' | 'Images' | 'Video' | 'Audio' | 'FileRef' | 'Model3D'

export interface Port {
  id: string
  label: string
  direction: 'input' | 'output'
  type: PortType
  /** More than one link may end here. */
  multiple?: boolean
}

export const portTypeLabels: Readonly<Record<PortType, string>> = {
  Text: '文本',
  Image: '图像',
  Images: '图像集',
  Video: '视频',
  Audio: '音频',
  FileRef: '文件引用',
  Model3D: '已移除的节点',
}

/** In the order in which cards offer them while the catalogue names none. */
export const imageSeriesLabels: Readonly<Record<ImageSeries, string>> = {
  openai: 'OpenAI',
  'nano-banana': 'Nano Banana',
  seedream: 'Seedream',
  minimax: 'MiniMax',
  adai: 'AD 系列',
  qwen: 'Qwen',
  midjourney: 'Midjourney',
  luma: 'Luma',
  flux: 'Flux',
  ideogram: 'Ideogram',
  recraft: 'Recraft',
  kling: 'Kling Image',
}

export const videoSeriesLabels: Readonly<Record<VideoSeries, string>> = {
  minimax: 'MiniMax',
  dreamina: '即梦',
}

export const statusLabels: Readonly<Record<NodeStatus, string>> = {
  idle: '',
  running: '生成中',
  queued: '已停止等待',
  ready: '已完成',
  error: '运行失败',
  stale: '输入已更新',
}

const input = (id: string, label: string, type: PortType): Port => ({
  id,
  label,
  direction: 'input',
  type,
})
const inputs = (id: string, label: string, type: PortType): Port => ({
  ...input(id, label, type),
  multiple: true,
})
const output = (id: string, label: string, type: PortType): Port => ({
  id,
  label,
  direction: 'output',
  type,
})

/** What a node is about; each has its colour. */
export type Category = 'image' | 'video' | 'audio' | 'chat'

interface KindFacts {
  title: string
  /** Heading of media cards and palette entries; the title when absent. */
  short?: string
  category: Category
  /** Of a new node. */
  width: number
  /** The palette gives more room to some. */
  paletteWidth?: number
  /** `medium` shows its content itself, `ticket` has a heading with ports beside it. */
  look: 'medium' | 'ticket'
  mayFold?: boolean
  /** Shows pictures and takes their shape. */
  hasPicture?: boolean
  ports: readonly Port[]
}

export type ImageKind = `ai-image-${ImageSeries}`
export type VideoKind = `ai-video-${VideoSeries}`

const imageKindFacts = Object.fromEntries(
  Object.entries(imageSeriesLabels).map(([series, label]) => [
    `ai-image-${series}`,
    {
      title: `AI 生图 · ${label}`,
      short: 'AI 生图',
      category: 'image',
      width: 240,
      paletteWidth: 320,
      look: 'ticket',
      mayFold: true,
      ports: [
        input('prompt', '提示词', 'Text'),
        input('source', '原图', 'Image'),
        inputs('reference', '参考图', 'Images'),
        input('mask', '蒙版', 'Image'),
        output('images', '生成结果', 'Images'),
      ],
    },
  ]),
) as unknown as Record<ImageKind, KindFacts>

const videoKindFacts = Object.fromEntries(
  Object.entries(videoSeriesLabels).map(([series, label]) => [
    `ai-video-${series}`,
    {
      title: `AI 视频 · ${label}`,
      short: 'AI 视频',
      category: 'video',
      width: 240,
      paletteWidth: 320,
      look: 'ticket',
      mayFold: true,
      ports: [
        input('prompt', '提示词', 'Text'),
        input('image', '首帧', 'Image'),
        input('last-frame', '尾帧', 'Image'),
        inputs('reference-images', '参考图像', 'Images'),
        inputs('reference-videos', '参考视频', 'Video'),
        output('video', '生成视频', 'Video'),
      ],
    },
  ]),
) as unknown as Record<VideoKind, KindFacts>

const fileOutput = output('file', '本地文件', 'FileRef')
const frameOutput = output('frame', '提取帧', 'Image')
const transcriptOutput = output('transcript', '转写文本', 'Text')

const kindFacts: Readonly<Record<NodeKind, KindFacts>> = {
  ...imageKindFacts,
  ...videoKindFacts,
  'ai-chat': {
    title: 'AI 对话',
    category: 'chat',
    width: 240,
    paletteWidth: 320,
    look: 'ticket',
    mayFold: true,
    ports: [
      input('text', '提示词', 'Text'),
      inputs('images', '图像上下文', 'Images'),
      output('output', '回复', 'Text'),
    ],
  },
  'ai-tts': {
    title: 'AI 语音',
    category: 'audio',
    width: 240,
    paletteWidth: 320,
    look: 'ticket',
    mayFold: true,
    ports: [input('text', '朗读文本', 'Text'), output('audio', '生成音频', 'Audio')],
  },
  'image-prompt-extract': {
    title: '图像提示词',
    short: '提示词',
    category: 'chat',
    width: 240,
    paletteWidth: 320,
    look: 'ticket',
    mayFold: true,
    ports: [input('image', '图像', 'Image'), output('output', '提示词', 'Text')],
  },
  'image-display': {
    title: '图像展示',
    short: '图像',
    category: 'image',
    width: 560,
    look: 'medium',
    hasPicture: true,
    ports: [
      input('image', '图像', 'Image'),
      inputs('images', '图像组', 'Images'),
      output('output', '图像', 'Image'),
      output('outputs', '图像组', 'Images'),
    ],
  },
  'text-display': {
    title: '文本展示',
    short: '文本',
    category: 'chat',
    width: 240,
    paletteWidth: 280,
    look: 'medium',
    ports: [inputs('text', '文本', 'Text'), output('output', '文本', 'Text')],
  },
  'video-display': {
    title: '视频展示',
    short: '视频',
    category: 'video',
    width: 240,
    paletteWidth: 280,
    look: 'medium',
    ports: [input('video', '视频', 'Video'), output('output', '视频', 'Video'), frameOutput],
  },
  'audio-display': {
    title: '音频展示',
    short: '音频',
    category: 'audio',
    width: 240,
    paletteWidth: 280,
    look: 'medium',
    ports: [input('audio', '音频', 'Audio'), output('output', '音频', 'Audio'), transcriptOutput],
  },
  'file-link': {
    title: '本地文件',
    category: 'chat',
    width: 240,
    paletteWidth: 280,
    look: 'medium',
    ports: [fileOutput],
  },
  'mask-editor': {
    title: '蒙版',
    category: 'chat',
    width: 240,
    paletteWidth: 320,
    look: 'ticket',
    ports: [
      input('source', '原图', 'Image'),
      output('source-output', '原图透传', 'Image'),
      output('mask', '蒙版', 'Image'),
      output('selections', '选区集', 'Images'),
    ],
  },
  'image-expand': {
    title: '图像扩充',
    category: 'image',
    width: 560,
    paletteWidth: 320,
    look: 'medium',
    hasPicture: true,
    ports: [input('source', '原图', 'Image'), output('output', '扩充结果', 'Image')],
  },
  'image-local-edit': {
    title: '局部编辑',
    category: 'image',
    width: 280,
    paletteWidth: 320,
    look: 'ticket',
    mayFold: true,
    ports: [
      input('source', '原图', 'Image'),
      input('edited', '局部结果', 'Images'),
      output('crop', '局部裁切', 'Image'),
      output('output', '拼贴结果', 'Image'),
    ],
  },
  model3d: {
    title: '已移除的节点',
    category: 'chat',
    width: 240,
    look: 'ticket',
    ports: [
      input('model-input', '已移除的节点', 'Model3D'),
      input('json', '文本', 'Text'),
      output('model', '已移除的节点', 'Model3D'),
      output('thumbnail', '图像', 'Image'),
      output('image', '图像', 'Image'),
      output('images', '图像集', 'Images'),
    ],
  },
  'ai-model3d': {
    title: '已移除的节点',
    category: 'chat',
    width: 240,
    look: 'ticket',
    ports: [output('model', '已移除的节点', 'Model3D')],
  },
}

export const nodeKinds = Object.keys(kindFacts) as NodeKind[]

/** Canvases of other versions may hold kinds that this one does not know. They get a plain card and lose nothing. */
const unknownKind: KindFacts = {
  title: '无法识别的节点',
  category: 'chat',
  width: 240,
  look: 'ticket',
  ports: [],
}

export const isKnownKind = (kind: string): kind is NodeKind => Object.hasOwn(kindFacts, kind)

const factsOf = (kind: NodeKind): KindFacts => (isKnownKind(kind) ? kindFacts[kind] : unknownKind)

export const isImageKind = (kind: string): kind is ImageKind =>
  kind.startsWith('ai-image-') && isKnownKind(kind)
export const isVideoKind = (kind: string): kind is VideoKind =>
  kind.startsWith('ai-video-') && isKnownKind(kind)
export const isAiKind = (kind: string): boolean => kind.startsWith('ai-') && isKnownKind(kind)
export type RemovedKind = 'model3d' | 'ai-model3d'
export const isRemovedKind = (kind: string): kind is RemovedKind =>
  kind === 'model3d' || kind === 'ai-model3d'

/** Cards that show their content itself, without a heading. */
export const isMediaKind = (kind: NodeKind): boolean => factsOf(kind).look === 'medium'
export const hasPicture = (kind: NodeKind): boolean => factsOf(kind).hasPicture === true
export const mayFold = (kind: NodeKind): boolean => factsOf(kind).mayFold === true

/** A file is about what it holds. */
export function categoryOf({ kind, assetId, data }: DataflowNode): Category {
  if (kind !== 'file-link') return factsOf(kind).category
  const type = assetId ? mediaPortType(data?.mimeType) : 'Text'
  return ({ Image: 'image', Video: 'video', Audio: 'audio', Text: 'chat' } as const)[type]
}

export type DisplayKind = 'image-display' | 'text-display' | 'video-display' | 'audio-display'

/** The inputs whose content a display node shows. */
export const mainInputs: Readonly<Record<DisplayKind, readonly string[]>> = {
  'image-display': ['image', 'images'],
  'text-display': ['text'],
  'video-display': ['video'],
  'audio-display': ['audio'],
}

export const isDisplayKind = (kind: string): kind is DisplayKind => Object.hasOwn(mainInputs, kind)

export const defaultTitle = (kind: NodeKind): string => factsOf(kind).title

export const shortLabel = (kind: NodeKind): string => factsOf(kind).short ?? factsOf(kind).title

/** The port type of a media file; everything without a picture or sound is text. */
export function mediaPortType(mimeType: unknown): 'Image' | 'Video' | 'Audio' | 'Text' {
  const type = typeof mimeType === 'string' ? mimeType : ''
  if (type.startsWith('image/')) return 'Image'
  if (type.startsWith('video/')) return 'Video'
  if (type.startsWith('audio/')) return 'Audio'
  return 'Text'
}

/** Inputs first, then outputs. The caller may change the answer. */
export function portsOf(node: DataflowNode): Port[] {
  const ports = factsOf(node.kind).ports.map(port => ({ ...port }))
  if (node.kind === 'file-link' && node.assetId) {
    const type = mediaPortType(node.data?.mimeType)
    ports.push(output('output', type === 'Text' ? '文本' : '媒体', type))
    if (type === 'Video') ports.push({ ...frameOutput })
    if (type === 'Audio') ports.push({ ...transcriptOutput })
  }
  return ports
}

/** The status a card shows: a run in progress counts, whatever was stored. */
export function shownStatus({ status = 'idle' }: DataflowNode, running = false): NodeStatus {
  if (running) return 'running'
  // An order of a canvas that was left stays marked as running.
  return status === 'running' ? 'queued' : status
}

/** The name that somebody gave an AI card; the one it was made with names its kind, perhaps a former one. */
export const ownTitle = ({ title = '' }: DataflowNode): string => (/^AI /.test(title) ? '' : title)

export function cardHeading(
  node: DataflowNode,
  running = false,
): { title: string; subtitle: string } {
  const { kind } = node
  if (isImageKind(kind)) {
    const series = kind.slice('ai-image-'.length) as ImageSeries
    return { title: ownTitle(node) || shortLabel(kind), subtitle: imageSeriesLabels[series] }
  }
  if (isVideoKind(kind)) {
    const series = kind.slice('ai-video-'.length) as VideoSeries
    return { title: ownTitle(node) || shortLabel(kind), subtitle: videoSeriesLabels[series] }
  }
  if (kind === 'ai-tts')
    return { title: ownTitle(node) || defaultTitle(kind), subtitle: 'Speech 2.8' }
  if (isMediaKind(kind)) return { title: shortLabel(kind), subtitle: '' }
  return {
    title: node.title || defaultTitle(kind),
    subtitle: statusLabels[shownStatus(node, running)],
  }
}

/** How wide the palette makes a node. */
export function paletteWidth(kind: NodeKind): number {
  const { paletteWidth: wide, width } = factsOf(kind)
  return wide ?? width
}

export function newNode(kind: NodeKind, id: Id, at: Point): DataflowNode {
  return {
    id,
    kind,
    x: at.x,
    y: at.y,
    width: factsOf(kind).width,
    height: 148,
    collapsed: false,
    title: defaultTitle(kind),
    status: 'idle',
  }
}

/** The size at which a picture of these pixels is shown on its card, at scale 1. */
export function imageDisplaySize(width: number, height: number): { width: number; height: number } {
  const longer = Math.max(width, height)
  const factor = Math.min(1, (320 + 0.15 * (longer - 320)) / longer, 560 / width, 440 / height)
  return { width: width * factor, height: height * factor }
}

export function isPictureSize(width: unknown, height: unknown): boolean {
  return [width, height].every(
    side => typeof side === 'number' && side >= 1 && side <= CanvasLimits.size,
  )
}
