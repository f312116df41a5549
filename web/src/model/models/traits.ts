import { type AspectOption, aspectOptions } from '../media/aspects'
import { dataText } from '../nodes/node-data'
import type { DataflowNode } from '../types'
import type { ModelEntry } from './catalog'

export const modelOnCanvas = (model: ModelEntry): boolean => model.canvasEnabled !== false

/** “2K” for “4K”, “5s” for “8s”. */
export const nextSmaller = ({ resolutions = [] }: ModelEntry, wanted: string) =>
  resolutions.findLast(name => Number.parseFloat(name) < Number.parseFloat(wanted))

/** The wanted resolution when the model has it, else the next smaller one, else its default. */
export function pickResolution(model: ModelEntry | undefined, wanted = ''): string {
  const { resolutions = [], defaultResolution = '' } = model ?? {}
  if (resolutions.includes(wanted)) return wanted
  const smaller = model && nextSmaller(model, wanted)
  if (smaller) return smaller
  return resolutions.includes(defaultResolution) ? defaultResolution : (resolutions[0] ?? '1K')
}

/** What a node asks its model for. A resolution that the model does not list belongs to an earlier one. */
export function nodeResolution(node: DataflowNode, model: ModelEntry): string {
  const wanted = dataText(node, 'resolution')
  if (model.resolutions?.length) return pickResolution(model, wanted)
  return wanted || model.defaultResolution || ''
}

const ratioOf = (shape: string) => {
  const [width, height] = shape.split(':').map(Number)
  return width / height
}

/** How far apart two shapes are, whichever side is the longer one: 0.03 for three percent. */
const distance = (shape: string, other: string) =>
  Math.abs(Math.log(ratioOf(shape) / ratioOf(other)))

/** The shapes that a model makes, of those that nodes know. */
export const offeredAspects = ({ shapes }: ModelEntry): AspectOption[] =>
  aspectOptions.filter(
    ({ value }) =>
      value === 'auto' || !shapes || shapes.some(shape => distance(shape, value) < 0.03),
  )

/** The wanted shape when the model makes it, else the nearest one. */
export function pickAspect(model: ModelEntry, wanted: string): string {
  const offered = offeredAspects(model).map(({ value }) => value)
  if (!model.shapes || offered.includes(wanted)) return wanted
  const [nearest = 'auto'] = offered
    .filter(value => value !== 'auto')
    .sort((a, b) => distance(a, wanted) - distance(b, wanted))
  return nearest
}

/** What a node asks its model for, likewise. */
export const nodeAspect = (node: DataflowNode, model: ModelEntry): string =>
  pickAspect(model, dataText(node, 'aspectRatio') || 'auto')

/** Speaks of frames or of references, where other video models only know frames. */
export const takesVideoModes = (model: ModelEntry): boolean =>
  model.providerProtocol === 'minimax-v2-video-generation'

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
