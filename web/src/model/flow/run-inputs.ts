import { defaultTitle, portsOf } from '../nodes/kinds'
import type { LocalEditRegion } from '../nodes/local-edit'
import { dataText } from '../nodes/node-data'
import type { Dataflow, DataflowNode, Id } from '../types'
import { indexOf } from './graph-index'
import { spokenText } from './spoken-text'
import {
  inputAssets,
  inputValues,
  joinTexts,
  linkValue,
  type PortValue,
  textValue,
  unique,
} from './values'

export interface ImageRunInputs {
  prompt: string
  /** References, without the source. */
  images: Id[]
  source?: Id
  mask?: Id
  /** Results are pasted back into this region's source. */
  localEdit?: LocalEditRegion
}

export interface VideoRunInputs {
  firstFrame?: Id
  lastFrame?: Id
  referenceImages: Id[]
  referenceVideos: Id[]
}

/** The text wired into a node; undefined without a wire. */
export function linkedText(graph: Dataflow, nodeId: Id): string | undefined {
  const arriving = ['prompt', 'text'].flatMap(portId => inputValues(graph, nodeId, portId))
  return arriving.length > 0 ? joinTexts(arriving) : undefined
}

/** The words that take the place of a node's own: what is wired in, unless a speech node says otherwise. */
export function wiredPrompt(graph: Dataflow, node: DataflowNode): string | undefined {
  const linked = linkedText(graph, node.id)
  const mode = node.kind === 'ai-tts' ? dataText(node, 'promptMode') : ''
  if (linked === undefined || mode === 'local') return undefined
  const words = node.kind === 'ai-tts' ? spokenText(linked) : linked
  return mode === 'append' ? joinTexts([textValue(words), textValue(ownPrompt(node))]) : words
}

const ownPrompt = ({ prompt = '' }: DataflowNode) => prompt.trim()

/** The words a node works with, as its card shows them. */
export function runPrompt(graph: Dataflow, node: DataflowNode): string {
  return wiredPrompt(graph, node) ?? ownPrompt(node)
}

/**
 * Throws for the first wire that brings nothing: the order would be paid, and made without it. A mask is checked together
 * with its picture.
 */
export function checkWires(graph: Dataflow, node: DataflowNode): void {
  const unused = [
    'mask',
    dataText(node, 'imageMode') === 'local' && 'reference',
    dataText(node, 'promptMode') === 'local' && 'text',
  ]
  const empty = graph.links.find(link => {
    if (link.to.nodeId !== node.id || unused.includes(link.to.portId)) return false
    const { assetIds, text } = linkValue(graph, link)
    return assetIds.length === 0 && !text?.trim()
  })
  if (!empty) return
  const port = portsOf(node).find(({ id }) => id === empty.to.portId)
  const source = indexOf(graph).nodes.get(empty.from.nodeId)
  const name = source ? source.title || defaultTitle(source.kind) : '已移除的节点'
  const lack = { frame: '还没有提取当前帧', transcript: '还没有转写' }[empty.from.portId]
  throw new Error(
    `接入“${port?.label ?? '输入'}”的“${name}”${lack ?? '还没有内容'}，请先补上或断开这条连线`,
  )
}

/** An image that has a local edit is worked on through its crop. */
function cropped(value: PortValue, assetId: Id): Id {
  return value.localEdit?.sourceAssetId === assetId ? value.localEdit.cropAssetId : assetId
}

/** Throws the message for the user when the inputs contradict each other. */
export function imageRunInputs(graph: Dataflow, nodeId: Id): ImageRunInputs {
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node) throw new Error('节点不存在')

  const references = inputValues(graph, nodeId, 'reference')
  const linked = unique(references.flatMap(value => value.assetIds.map(id => cropped(value, id))))
  const own = node.referenceAssetIds ?? []
  const mode = dataText(node, 'imageMode')
  if (linked.length > 0 && own.length > 0 && !mode) {
    throw new Error('连线和节点里都有图像，请在“参数与高级设置”中选择“图像来源”')
  }
  const chosen = mode === 'local' || linked.length === 0 ? own : linked

  const from = inputValues(graph, nodeId, 'source')[0] ?? inputValues(graph, nodeId, 'image')[0]
  const source = from?.assetIds[0] && cropped(from, from.assetIds[0])
  const referenceEdit = references.find(({ localEdit }) => localEdit)?.localEdit

  const masking = inputValues(graph, nodeId, 'mask')[0]
  const mask = masking?.assetIds[0]
  if (masking && !from) throw new Error('使用蒙版时，请把原图接到“原图”端口')
  if (masking && (!source || !mask || masking.sourceAssetId !== source)) {
    throw new Error('蒙版还没有画好，或原图已更换，请打开蒙版编辑')
  }
  return {
    prompt: runPrompt(graph, node),
    images: mode === 'append' ? unique([...linked, ...own]) : [...chosen],
    source,
    mask,
    localEdit: from?.localEdit ?? (mode === 'local' ? undefined : referenceEdit),
  }
}

export function videoRunInputs(graph: Dataflow, nodeId: Id): VideoRunInputs {
  return {
    firstFrame: inputAssets(graph, nodeId, 'image')[0],
    lastFrame: inputAssets(graph, nodeId, 'last-frame')[0],
    referenceImages: inputAssets(graph, nodeId, 'reference-images'),
    referenceVideos: inputAssets(graph, nodeId, 'reference-videos'),
  }
}
