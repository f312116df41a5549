import { clamp } from '../limits'
import {
  type DisplayKind,
  isVideoKind,
  mainInputs,
  mediaPortType,
  type PortType,
} from '../nodes/kinds'
import { type LocalEditRegion, localEditOf, readLocalEdit } from '../nodes/local-edit'
import { dataText } from '../nodes/node-data'
import type { AudioEdit, Dataflow, DataflowLink, DataflowNode, Id } from '../types'
import { type GraphIndex, indexOf } from './graph-index'

export interface PortValue {
  type: PortType
  assetIds: readonly Id[]
  text?: string
  /** The image that a mask or a local edit belongs to. */
  sourceAssetId?: Id
  localEdit?: LocalEditRegion
  audioEdit?: AudioEdit
}

const emptyValue: PortValue = { type: 'Image', assetIds: [] }

const one = (type: PortType, assetId: Id | undefined, more?: Partial<PortValue>): PortValue => ({
  type,
  assetIds: assetId ? [assetId] : [],
  ...more,
})

const image = (assetId: Id | undefined, more?: Partial<PortValue>) => one('Image', assetId, more)

export const textValue = (text: string): PortValue => ({ type: 'Text', assetIds: [], text })

export const unique = <T>(items: Iterable<T>): T[] => [...new Set(items)]

/** The assets a node holds itself, whatever arrives at its inputs. */
export function ownAssets(node: DataflowNode): Id[] {
  if (node.assetIds?.length) return unique(node.assetIds)
  return node.assetId ? [node.assetId] : []
}

export function activeIndexIn(node: DataflowNode, assetIds: readonly Id[]): number {
  return clamp(node.activeIndex ?? 0, 0, Math.max(0, assetIds.length - 1))
}

export function joinTexts(values: readonly PortValue[]): string {
  return values
    .map(({ text }) => text ?? '')
    .filter(text => text.trim())
    .join('\n')
}

/** Values found so far, by graph and port. A port that is met again while it is being worked out is empty. */
const found = new WeakMap<Dataflow, Map<string, PortValue>>()

/** What an output port gives. */
export function portValue(graph: Dataflow, nodeId: Id, portId: string): PortValue {
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node) return emptyValue
  const values = found.get(graph) ?? new Map<string, PortValue>()
  found.set(graph, values)
  const key = `${nodeId} ${portId}`
  const known = values.get(key)
  if (known) return known
  values.set(key, emptyValue)
  const value = outputOf(graph, node, portId)
  values.set(key, value)
  return value
}

/** What one link carries. */
export function linkValue(graph: Dataflow, link: DataflowLink): PortValue {
  const { nodeId, portId } = link.from
  const source = indexOf(graph).nodes.get(nodeId)
  const pinned = link.pinnedImageAssetId
  if (pinned && source && portId === 'output') {
    return image(pinned, { localEdit: localEditOf(source, pinned) })
  }
  return portValue(graph, nodeId, portId)
}

/** What arrives at an input port, in link order. */
export function inputValues(graph: Dataflow, nodeId: Id, portId: string): PortValue[] {
  return indexOf(graph)
    .linksInto({ nodeId, portId })
    .map(link => linkValue(graph, link))
}

export function inputAssets(graph: Dataflow, nodeId: Id, ...portIds: string[]): Id[] {
  return unique(
    portIds.flatMap(portId => inputValues(graph, nodeId, portId).flatMap(value => value.assetIds)),
  )
}

/** The links that feed what a display node shows. */
export function mainLinks(index: GraphIndex, node: DataflowNode): DataflowLink[] {
  const ports = mainInputs[node.kind as DisplayKind] ?? []
  return ports.flatMap(portId => index.linksInto({ nodeId: node.id, portId }))
}

/** A copy without its links keeps the mark, but has nothing to follow and shows its own content. */
export function followsInput(graph: Dataflow, node: DataflowNode): boolean {
  return node.data?.followInput === true && mainLinks(indexOf(graph), node).length > 0
}

/** The media on a card, all of them. Unlike its outputs it also shows an image that is not adopted yet. */
export function shownAssets(graph: Dataflow, node: DataflowNode): Id[] {
  const { kind, data } = node
  if (kind !== 'image-display' && kind !== 'video-display' && kind !== 'audio-display') {
    return [...portValue(graph, node.id, 'output').assetIds]
  }
  const own = ownAssets(node)
  if (data?.localImagePendingAdoption === true) return own
  const takesInput = own.length === 0 && (kind !== 'image-display' || data?.followInput !== false)
  return takesInput || followsInput(graph, node)
    ? inputAssets(graph, node.id, ...mainInputs[kind])
    : own
}

/** The one of a card's media that lies on top. */
function activeAsset(graph: Dataflow, node: DataflowNode): Id | undefined {
  const shown = shownAssets(graph, node)
  return shown[activeIndexIn(node, shown)]
}

function shownText(graph: Dataflow, node: DataflowNode): string {
  if (node.prompt && !followsInput(graph, node)) return node.prompt
  return joinTexts(inputValues(graph, node.id, 'text'))
}

function lastReply({ messages = [] }: DataflowNode): string {
  return messages.findLast(({ role }) => role === 'assistant')?.content ?? ''
}

function outputOf(graph: Dataflow, node: DataflowNode, portId: string): PortValue {
  const own = ownAssets(node)
  const source = () => inputAssets(graph, node.id, 'source')[0]
  switch (node.kind) {
    case 'ai-chat':
      return textValue(lastReply(node))
    case 'image-prompt-extract':
      return textValue(node.prompt ?? '')
    case 'text-display':
      return textValue(shownText(graph, node))
    case 'file-link':
      return fileOutput(node, portId)
    case 'image-expand': {
      const madeFrom = dataText(node, 'expandedFromAssetId')
      const current = source()
      return image(!current || !madeFrom || current === madeFrom ? node.assetId : undefined)
    }
    case 'mask-editor':
      return maskOutput(node, portId, source())
    case 'image-local-edit': {
      const sourceAssetId = source()
      const state = readLocalEdit(node)
      const [madeFrom, assetId] =
        portId === 'crop'
          ? [state.sourceAssetId, node.cropAssetId]
          : [state.stitchedSourceAssetId, node.assetId]
      return image(sourceAssetId && madeFrom === sourceAssetId ? assetId : undefined, {
        sourceAssetId,
      })
    }
    case 'image-display':
      return displayedImages(graph, node, portId)
    case 'video-display': {
      if (portId === 'frame') return image(node.frameAssetId)
      return one('Video', activeAsset(graph, node))
    }
    case 'audio-display': {
      if (portId === 'transcript') return textValue(node.transcript ?? '')
      const sound = activeAsset(graph, node)
      const isOwn = own.length > 0 && !followsInput(graph, node)
      const edited = isOwn ? [node] : inputValues(graph, node.id, 'audio')
      const isOfSound = (edit?: AudioEdit) => edit?.segments[0]?.sourceAssetId === sound
      const audioEdit = edited.find(item => isOfSound(item.audioEdit))?.audioEdit
      return one('Audio', sound, { audioEdit })
    }
    case 'ai-tts':
      return { type: 'Audio', assetIds: own }
    default:
      return { type: isVideoKind(node.kind) ? 'Video' : 'Images', assetIds: own }
  }
}

function displayedImages(graph: Dataflow, node: DataflowNode, portId: string): PortValue {
  const type = portId === 'outputs' ? 'Images' : 'Image'
  if (node.data?.localImagePendingAdoption === true) return { type, assetIds: [] }
  const shown = shownAssets(graph, node)
  const active = shown[activeIndexIn(node, shown)]
  const localEdit = localEditOf(node, active)
  return type === 'Images' ? { type, assetIds: shown, localEdit } : image(active, { localEdit })
}

function fileOutput(node: DataflowNode, portId: string): PortValue {
  const media = mediaPortType(node.data?.mimeType)
  if (portId === 'frame') return image(media === 'Video' ? node.frameAssetId : undefined)
  if (portId === 'transcript') return textValue(node.transcript ?? '')
  const type = portId === 'file' ? 'FileRef' : media
  const value: PortValue = { type, assetIds: node.assetId ? [node.assetId] : [] }
  if (type === 'Text') value.text = node.transcript ?? ''
  if (type === 'Audio' || type === 'FileRef') value.audioEdit = node.audioEdit
  return value
}

function maskOutput(node: DataflowNode, portId: string, sourceAssetId?: Id): PortValue {
  if (portId === 'source-output') return image(sourceAssetId)
  const current = (node.selections ?? []).filter(
    selection => sourceAssetId && selection.sourceAssetId === sourceAssetId,
  )
  if (portId === 'selections') {
    return { type: 'Images', assetIds: current.map(({ assetId }) => assetId), sourceAssetId }
  }
  const published = current.find(({ id }) => id === node.publishedSelectionId)
  return image(published?.assetId, { sourceAssetId })
}
