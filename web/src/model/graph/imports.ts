import { indexOf } from '../flow/graph-index'
import { inputAssets, unique } from '../flow/values'
import { CanvasLimits } from '../limits'
import { maxInputImages } from '../models/capabilities'
import type { ModelEntry } from '../models/catalog'
import {
  imageDisplaySize,
  isImageKind,
  isPictureSize,
  mediaPortType,
  newNode,
} from '../nodes/kinds'
import { dataText, withData } from '../nodes/node-data'
import { cutText } from '../text'
import type { Dataflow, DataflowNode, Id, NodeKind, Point } from '../types'
import { markStale, updateNode } from './edit'
import { removeLinks } from './links'

/** The node that takes a file, as what it shows or as one more reference. */
export interface ImportTarget {
  nodeId: Id
  isReference?: boolean
}

/** A file that the server has taken. */
export interface ImportedFile {
  name: string
  assetId: Id
  mimeType: string
  width?: number
  height?: number
  text?: string
  /** The file holds more of it. */
  isTextCut?: boolean
}

type Media = 'image' | 'video' | 'audio'

const mediaNames: Readonly<Record<Media, string>> = { image: '图像', video: '视频', audio: '音频' }

const mediaOfDisplay: Partial<Record<NodeKind, Media>> = {
  'image-display': 'image',
  'image-expand': 'image',
  'video-display': 'video',
  'audio-display': 'audio',
}

/** The only kind of file that a target takes; undefined when it takes all. */
export function acceptedMedia(node?: DataflowNode, isReference = false): Media | undefined {
  return isReference ? 'image' : node && mediaOfDisplay[node.kind]
}

/** How many more references a node may take. */
function roomForReferences(graph: Dataflow, node: DataflowNode, limit: number): number {
  const own = node.referenceAssetIds ?? []
  const linked = inputAssets(graph, node.id, 'reference')
  const used =
    dataText(node, 'imageMode') === 'append'
      ? Math.max(own.length, unique([...linked, ...own]).length)
      : own.length
  const hasSource = inputAssets(graph, node.id, 'source').length > 0
  return limit - used - (hasSource ? 1 : 0)
}

/**
 * Why files of these types cannot go to a node; undefined when they can. Before the upload a type may be
 * unknown, afterwards the server has named it. `model` is the one that a node with references works with.
 */
export function importRefusal(
  graph: Dataflow,
  { nodeId, isReference = false }: ImportTarget,
  mimeTypes: readonly string[],
  { isUploaded = false, model }: { isUploaded?: boolean; model?: ModelEntry } = {},
): string | undefined {
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node) return '目标节点已移除，已停止导入'
  if (!isReference && mimeTypes.length > 1) {
    return '此节点只能导入一个文件，多选请使用“添加素材”'
  }
  const media = acceptedMedia(node, isReference)
  // Recordings without a picture are named like films until the server has looked into them.
  const mayBeSound = (type: string) => media === 'audio' && /^video\/(webm|mp4)$/.test(type)
  const isKnown = (type: string) =>
    isUploaded || (type && type !== 'application/octet-stream' && !mayBeSound(type))
  if (media && mimeTypes.some(type => isKnown(type) && !type.startsWith(`${media}/`))) {
    return `请选择${mediaNames[media]}文件`
  }
  if (!isReference) return undefined
  if (!model || !isImageKind(node.kind)) return '请先选择可用的生图模型'
  const limit = maxInputImages(model)
  const room = Math.max(0, roomForReferences(graph, node, limit))
  return mimeTypes.length > room
    ? `当前模型最多接入 ${limit} 张图像，还可添加 ${room} 张参考图`
    : undefined
}

function kindOfFile(mimeType: string): NodeKind {
  const kinds = {
    Image: 'image-display',
    Video: 'video-display',
    Audio: 'audio-display',
    Text: 'file-link',
  } as const
  return kinds[mediaPortType(mimeType)]
}

function sizeOfFile({ mimeType, width = 0, height = 0 }: ImportedFile) {
  const isImage = mediaPortType(mimeType) === 'Image'
  const card = { width: isImage ? 560 : 280, height: 180 }
  if (!isPictureSize(width, height)) return card
  if (isImage) return imageDisplaySize(width, height)
  return { ...card, height: Math.round((card.width * height) / width) }
}

function withFile(node: DataflowNode, file: ImportedFile): DataflowNode {
  const { assetId, mimeType, width, height, text } = file
  return withData(
    node,
    { mimeType, sourceWidth: width ?? null, sourceHeight: height ?? null, followInput: false },
    {
      ...sizeOfFile(file),
      title: cutText(file.name, CanvasLimits.titleLength),
      assetId,
      assetIds: [assetId],
      activeIndex: 0,
      audioEdit: undefined,
      status: 'ready',
      transcript: text,
    },
  )
}

/** A node for a file that came without a target. */
export function nodeOfFile(file: ImportedFile, id: Id, at: Point): DataflowNode {
  return withFile(newNode(kindOfFile(file.mimeType), id, at), file)
}

/** Puts a file into its target. */
export function takeFile(
  graph: Dataflow,
  { nodeId, isReference }: ImportTarget,
  file: ImportedFile,
): Dataflow {
  const before = indexOf(graph).nodes.get(nodeId)
  if (!before) return graph
  if (isReference) {
    const referenceAssetIds = unique([...(before.referenceAssetIds ?? []), file.assetId])
    return updateNode(graph, nodeId, node => ({ ...node, referenceAssetIds }))
  }
  const isOtherType = before.kind === 'file-link' && dataText(before, 'mimeType') !== file.mimeType
  const lost = graph.links.filter(
    ({ from }) => isOtherType && from.nodeId === nodeId && from.portId !== 'file',
  )
  const free = removeLinks(
    graph,
    lost.map(({ id }) => id),
  )
  return markStale(
    updateNode(free, nodeId, node => withFile(node, file)),
    nodeId,
  )
}
