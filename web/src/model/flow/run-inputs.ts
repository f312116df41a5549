import type { LocalEditRegion } from '../nodes/local-edit'
import { dataText } from '../nodes/node-data'
import type { Dataflow, DataflowNode, Id } from '../types'
import { indexOf } from './graph-index'
import { spokenText } from './spoken-text'
import { inputAssets, inputValues, joinTexts, type PortValue, textValue, unique } from './values'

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
    throw new Error('图像存在两份来源，请选择接入图像、节点图像或组合')
  }
  const chosen = mode === 'local' || linked.length === 0 ? own : linked

  const from = inputValues(graph, nodeId, 'source')[0] ?? inputValues(graph, nodeId, 'image')[0]
  const source = from?.assetIds[0] && cropped(from, from.assetIds[0])
  const referenceEdit = references.find(({ localEdit }) => localEdit)?.localEdit

  const masking = inputValues(graph, nodeId, 'mask')[0]
  const mask = masking?.assetIds[0]
  if (masking && (!source || !mask || masking.sourceAssetId !== source)) {
    throw new Error('蒙版未发布、已过期或与原图不匹配，请重新编辑蒙版')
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
