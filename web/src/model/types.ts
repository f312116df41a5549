import type { NodeData } from './nodes/node-data'

/**
 * The canvas document as it is stored. Old documents hold fields that this page does not know: every
 * operation passes them through, because a save replaces the whole graph.
 */

export type Id = string

export type ImageSeries =
  | 'openai'
  | 'nano-banana'
  | 'seedream'
  | 'minimax'
  | 'adai'
  | 'qwen'
  | 'midjourney'
  | 'luma'
  | 'flux'
  | 'ideogram'
  | 'recraft'
  | 'kling'

export type VideoSeries = 'minimax' | 'dreamina'

export type NodeKind =
  | 'ai-chat'
  | `ai-image-${ImageSeries}`
  | `ai-video-${VideoSeries}`
  | 'ai-tts'
  | 'image-prompt-extract'
  | 'image-display'
  | 'text-display'
  | 'video-display'
  | 'audio-display'
  | 'file-link'
  | 'mask-editor'
  | 'image-expand'
  | 'image-local-edit'
  | 'model3d'
  | 'ai-model3d'

export type NodeStatus = 'idle' | 'queued' | 'running' | 'ready' | 'error' | 'stale'

export interface Point {
  x: number
  y: number
}

export interface Box extends Point {
  width: number
  height: number
}

export interface View extends Point {
  scale: number
}

export type Background = 'plain' | 'dots' | 'grid'
export type WireStyle = 'bezier' | 'rounded'

export interface ChatMessage {
  id: Id
  role: 'user' | 'assistant'
  content: string
}

export interface NodeSelection {
  id: Id
  name: string
  assetId: Id
  sourceAssetId: Id
  width: number
  height: number
}

export interface ImageLayer {
  id: string
  assetId: Id
  name: string
  visible: boolean
  order: number
  isBackground: boolean
}

export interface ImageLayerStack {
  sourceAssetId: Id
  width: number
  height: number
  items: ImageLayer[]
}

export interface ImageWorkbenchPreview {
  sourceAssetId: Id
  assetId: Id
  width: number
  height: number
  mode: 'remove-bg'
}

/** A kept stretch of the source; all times in seconds of the source. */
export interface AudioSegment {
  sourceAssetId: Id
  inPoint: number
  outPoint: number
  gain: number
  fadeIn: number
  fadeOut: number
  fadeInStart?: number
  fadeOutEnd?: number
}

export interface AudioEdit {
  version: 1
  sourceDuration: number
  segments: AudioSegment[]
}

export interface DataflowNode extends Box {
  id: Id
  kind: NodeKind
  collapsed: boolean
  title?: string
  modelId?: string
  providerModelId?: string
  prompt?: string
  assetId?: Id
  sourceNodeId?: Id
  sourceRevision?: number
  assetIds?: Id[]
  expandedAssetIds?: Id[]
  referenceAssetIds?: Id[]
  activeIndex?: number
  frameAssetId?: Id
  cropAssetId?: Id
  transcript?: string
  outputRevision?: number
  publishedSelectionId?: Id
  selections?: NodeSelection[]
  imageLayerStack?: ImageLayerStack
  imageWorkbenchPreview?: ImageWorkbenchPreview
  imageVersions?: Id[][]
  audioEdit?: AudioEdit
  model3d?: unknown
  thumbnailAssetId?: Id
  messages?: ChatMessage[]
  status?: NodeStatus
  error?: string
  data?: NodeData
}

export interface PortRef {
  nodeId: Id
  portId: string
}

export interface DataflowLink {
  id: Id
  from: PortRef
  to: PortRef
  pinnedImageAssetId?: Id
}

export interface DataflowNote extends Point {
  id: Id
  width: number
  /** Missing on some stored notes. */
  text?: string
  fontFamily?: string
  fontSize?: number
}

export interface DataflowGroup {
  id: Id
  title?: string
  memberIds: Id[]
}

export interface Dataflow {
  wireStyle?: WireStyle
  imageModelLabels?: Record<Id, string>
  assistant?: { messages: AssistantMessage[]; modelId?: string }
  nodes: DataflowNode[]
  links: DataflowLink[]
  notes?: DataflowNote[]
  groups?: DataflowGroup[]
}

export interface AssistantQuestion {
  id: string
  prompt: string
  multiple: boolean
  options: { label: string; recommended?: boolean }[]
}

export interface AssistantPlan {
  title: string
  steps: {
    id: string
    label: string
    status: 'waiting' | 'running' | 'done' | 'failed' | 'stopped'
  }[]
}

export interface AssistantReferences {
  selectedNodeIds?: string[]
  /** Selected nodes that go along as text, without their pictures. */
  namedNodeIds?: string[]
  includeCanvasImages?: boolean
  review?: boolean
  discussion?: boolean
  chatModelId?: string
  imageModelId?: string
  videoModelId?: string
  generationKind?: 'image' | 'video'
  activeOnly?: boolean
  newTopic?: boolean
  assetIds?: Id[]
  markedEdit?: { nodeId: string; modelId: string; resolution: string }
}

export interface AssistantMessage extends ChatMessage {
  references?: AssistantReferences
  nodeIds?: string[]
  questions?: AssistantQuestion[]
  selectedAnswers?: Record<string, string[]>
  plan?: AssistantPlan
}

export interface CanvasState {
  /** Layers of the older item board; converted when a canvas is opened. */
  items: Record<string, unknown>[]
  selectedId: Id | null
  view: View
  background?: Background
  dataflow?: Dataflow
  connections?: Record<string, unknown>[]
  objects?: Record<string, unknown>[]
}

export interface CanvasDocument {
  id: Id
  title: string
  revision: number
  projectId: string | null
  createdAt: string
  updatedAt: string
  isFavorite?: boolean
  published?: { state: CanvasState; [key: string]: unknown } | null
  state: CanvasState
}
