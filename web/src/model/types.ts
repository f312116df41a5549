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

/** A picture that is a part of another one, and which part. */
export interface ImageCrop extends Box {
  assetId: Id
  sourceAssetId: Id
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

/**
 * Files are named by their `assetId`. What a node makes, shows and gives on from them is worked out in `flow/values.ts`;
 * whatever belongs to its kind or to an order stands in `data`.
 */
export interface DataflowNode extends Box {
  id: Id
  kind: NodeKind
  collapsed: boolean
  title?: string
  /** The chosen model. Missing: the default one. */
  modelId?: string
  /** The name by which its service knows that model, in templates of the shared library. */
  providerModelId?: string
  /** What an AI node is asked for, the text of a text card, or what was extracted from a picture. */
  prompt?: string

  /** All files of the node itself. Cards may show what arrives at their input instead (`shownAssets`). */
  assetIds?: Id[]
  /** The first of them; without `assetIds` the only one. */
  assetId?: Id
  /** Which of those that are shown lies on top. */
  activeIndex?: number
  /**
   * Pictures of which one took the place of the other, the oldest first; `assetIds` holds the present one. The list of a
   * finished edit begins with the picture that was edited, which is no version of the result.
   */
  imageVersions?: Id[][]
  /** The pictures of the card that are crops of others. */
  imageCrops?: ImageCrop[]
  /** Those of a stack that are enlarged pictures: taken off it, they become expand nodes again. */
  expandedAssetIds?: Id[]

  /** Pictures put on an AI node itself, besides those wired in. */
  referenceAssetIds?: Id[]
  /** The last frame that was taken out of a film; its port gives it. */
  frameAssetId?: Id
  /** A part of a picture, cut out to be edited; `localEdit…` in `data` says where it belongs. */
  cropAssetId?: Id
  /** What is said on a sound, or the text of a text file. */
  transcript?: string
  /** What is kept of its sound. The file stays whole. */
  audioEdit?: AudioEdit
  /** The masks of a mask node, and the one that its port gives. */
  selections?: NodeSelection[]
  publishedSelectionId?: Id
  /** The layers that this picture was taken apart into. */
  imageLayerStack?: ImageLayerStack
  /** A cut-out of an older version that was never adopted. */
  imageWorkbenchPreview?: ImageWorkbenchPreview
  messages?: ChatMessage[]

  /** How the last run ended or stands; `stale` when its inputs have changed since. */
  status?: NodeStatus
  /** Why it failed. With `ready`: in what the results differ from what was ordered. */
  error?: string
  data?: NodeData

  /** Counts what the node has given on. It is only written. */
  outputRevision?: number

  // Left by older versions.
  /** The picture that stands for a film on the canvas's cover. */
  thumbnailAssetId?: Id
  sourceNodeId?: Id
  sourceRevision?: number
  model3d?: unknown
}

export interface PortRef {
  nodeId: Id
  portId: string
}

export interface DataflowLink {
  id: Id
  from: PortRef
  to: PortRef
  /** It carries this picture, whichever lies on top of the card. */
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
  /** By picture: the name of the model that made it. */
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
    /** Why it has failed. */
    reason?: string
  }[]
}

/** What a wish means and how it is to be carried out; of the last word of a turn, what was made. */
export interface AssistantReferences {
  /** All cards that the user has pointed at: they are selected, marked, or named by “@”. */
  selectedNodeIds?: string[]
  /** Cards whose pictures go along, too: those that the words name, and what was made last. */
  otherNodeIds?: string[]
  /** Of `selectedNodeIds` what the user has put beside the words himself, by “@” or as a file. */
  addedNodeIds?: string[]
  /** The words speak of pictures of the whole canvas. */
  includeCanvasImages?: boolean
  /** Of a wish that was answered with a question: the selected cards are meant, and not what was made last. */
  hasSelected?: boolean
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
