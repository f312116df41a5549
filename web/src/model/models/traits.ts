import { dataText } from '../nodes/node-data'
import type { DataflowNode } from '../types'
import type { ModelEntry } from './catalog'

export const modelOnCanvas = (model: ModelEntry): boolean => model.canvasEnabled !== false

/** The wanted resolution when the model has it, else the nearest thing to its default. */
export function pickResolution(model: ModelEntry | undefined, wanted?: string): string {
  const { resolutions = [], defaultResolution } = model ?? {}
  const listed = [wanted, defaultResolution].find(name => name && resolutions.includes(name))
  return listed ?? resolutions[0] ?? '1K'
}

/** What a node asks its model for. A resolution that the model does not list belongs to an earlier one. */
export function nodeResolution(node: DataflowNode, model: ModelEntry): string {
  const wanted = dataText(node, 'resolution')
  if (model.resolutions?.length) return pickResolution(model, wanted)
  return wanted || model.defaultResolution || ''
}

/** Yuan for one picture, or null when no price is known. Every listed model has a table, which may be empty. */
export function imagePrice(model: ModelEntry, resolution: string): number | null {
  const { imagePricesYuan: prices = {}, pricePerImageYuanMin: least } = model
  return (Object.keys(prices).length > 0 ? prices[resolution] : least) ?? null
}

/** Lists of models differ in what they call it. */
const protocolOf = ({ protocol, providerProtocol }: ModelEntry) =>
  protocol ?? providerProtocol ?? ''

/** Models that only enlarge a picture. */
export function isEnhanceModel(model: ModelEntry): boolean {
  const protocol = protocolOf(model)
  if (protocol === 'dashscope-image-super-resolution') return true
  const upstream = model.upstreamModelId || model.id
  return protocol === 'adai-v3-async-image' && /^((adai-)?fun-?)?32$/i.test(upstream)
}

/** Models that do one kind of edit and take no free request. */
export function isSpecialEditModel(model: ModelEntry): boolean {
  const protocol = protocolOf(model)
  return (
    isEnhanceModel(model) ||
    protocol === 'dashscope-image-inpaint' ||
    protocol === 'dashscope-image-outpaint' ||
    protocol.startsWith('fal-ai-')
  )
}
