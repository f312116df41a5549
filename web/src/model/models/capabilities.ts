import type { EditMode } from '../edits/tasks'
import { clamp } from '../limits'
import { dataText } from '../nodes/node-data'
import type { DataflowNode } from '../types'
import { type ModelEntry, mediaKindOf } from './catalog'

/** What an image model can do, as far as its entry tells. */
export interface ModelCapabilityProfile {
  textToImage: boolean
  imageEdit: boolean
  nativeMask: boolean
  /** Marks drawn into a reference are understood. */
  markup: boolean
  outpaint?: 'instruction' | 'mask'
  transparency?: 'prompt' | 'parameter' | 'rgba-input'
  maxLayers: 0 | 16 | 99
}

/** What its name and its protocol tell. The server tells the rest. */
type Skills = Partial<Omit<ModelCapabilityProfile, 'textToImage' | 'imageEdit'>>

/** Ids that say which model it is; for others the name at the provider counts. */
const tellingId =
  /qwen.*(?:image|2[.-]1)|image-qwen|seedream-\d|gpt-image-|chatgpt-image|gemini-|nano-banana|minimax-h3/i

/** It sells models of many makers, and hands on words and pictures, but neither masks nor their other fields. */
const apimart = 'apimart-v1-async-image'

function qwen(key: string, protocol?: string): Skills {
  if (protocol === 'dashscope-native-image') return { outpaint: 'instruction' }
  if (protocol !== 'openai-v1-images-generations' && protocol !== apimart) return {}
  if (/qwen[\s_-]*image[\s_-]*3[.-]0/.test(key)) return {}
  return { outpaint: 'instruction', transparency: /2[.-]1/.test(key) ? 'prompt' : undefined }
}

function seedream(key: string): Skills {
  const isNewest = /seedream-5[.-]5/.test(key)
  const isFive = isNewest || /seedream-5(?:[.-]0)?-(?:pro|flash)/.test(key)
  return {
    markup: isFive,
    outpaint: 'instruction',
    transparency: isNewest ? 'parameter' : isFive ? 'rgba-input' : undefined,
    maxLayers: isNewest ? 99 : isFive ? 16 : 0,
  }
}

function gptImage(key: string): Skills {
  const isLater = /gpt-image-2\.[56](?:-|\b)/.test(key)
  const isTransparent = isLater || /\bgpt-image-2(?:-2026-04-21)?$/.test(key)
  return {
    nativeMask: true,
    markup: isLater,
    outpaint: 'mask',
    transparency: isTransparent ? 'parameter' : undefined,
  }
}

/** Google's own, and what others sell of it in forms of theirs. */
const isNanoBanana = ({ providerProtocol, upstreamModelId = '' }: ModelEntry) =>
  providerProtocol === 'google-v1beta-image' ||
  /^nano-banana/i.test(upstreamModelId) ||
  (providerProtocol === apimart && /^gemini-/i.test(upstreamModelId))

function skillsOf(model: ModelEntry): Skills {
  const { id, upstreamModelId, providerProtocol } = model
  const key = (tellingId.test(id) ? id : upstreamModelId || id).toLowerCase()
  if (/qwen.*(?:image|2[.-]1)|image-qwen/.test(key)) return qwen(key, providerProtocol)
  if (isNanoBanana(model)) return { outpaint: 'instruction' }
  switch (providerProtocol) {
    case 'dashscope-image-edit':
    case 'dashscope-image-inpaint':
      return { nativeMask: true }
    case 'volcengine-seedream-image':
      return seedream(key)
    case 'minimax-h3-image':
    case 'google-interactions-image':
    case 'bfl-flux2-image':
      return { outpaint: 'instruction' }
    case apimart:
      return { markup: gptImage(key).markup || seedream(key).markup, outpaint: 'instruction' }
    case 'openai-v1-images-generations':
      return /\bgpt-image-|\bchatgpt-image/.test(key) ? gptImage(key) : {}
    default:
      return {}
  }
}

export function capabilityProfile(model: ModelEntry): ModelCapabilityProfile {
  const isVideo = mediaKindOf(model) === 'video'
  const { least = 0, most = 1 } = model.pictures ?? {}
  return {
    textToImage: !isVideo && least === 0,
    imageEdit: !isVideo && most > 0,
    nativeMask: false,
    markup: false,
    maxLayers: 0,
    ...(!isVideo && skillsOf(model)),
  }
}

/** How many images a node may send with one request, the source included. */
export function maxInputImages(model: ModelEntry): number {
  if (mediaKindOf(model) === 'video') return 0
  const limit = model.pictures?.most
  const { maxReferenceImages: own } = model
  const wanted = typeof own === 'number' && Number.isFinite(own) ? Math.floor(own) : (limit ?? 5)
  return clamp(wanted, 0, Math.min(16, limit ?? 16))
}

export function canOutpaint(model: ModelEntry): boolean {
  return capabilityProfile(model).outpaint !== undefined && maxInputImages(model) > 0
}

export type CutoutMode = 'prompt' | 'parameter' | 'mask'

/** How a model frees a subject from its ground: by itself, or by drawing a mask of it. */
export function cutoutMode(model: ModelEntry): CutoutMode | undefined {
  const { imageEdit, transparency } = capabilityProfile(model)
  // Those that want a transparent picture refuse each photo.
  if (imageEdit && transparency && transparency !== 'rgba-input') return transparency
  return isNanoBanana(model) ? 'mask' : undefined
}

/** Whether a model takes an edit of this kind. */
export function canMake(model: ModelEntry, mode: EditMode): boolean {
  if (mode === 'remove-bg') return cutoutMode(model) !== undefined
  const { imageEdit, maxLayers } = capabilityProfile(model)
  return mode === 'layers' ? maxLayers > 0 : imageEdit
}

export interface ImageOptions {
  operation?: 'layers'
  background?: 'transparent'
  editMode: string
  layerMaxImages?: number
}

export function imageOptionsOf(node: DataflowNode): ImageOptions {
  const splits = dataText(node, 'imageOperation') === 'layers'
  const layers: unknown = node.data?.layerMaxImages
  return {
    operation: splits ? 'layers' : undefined,
    background: dataText(node, 'imageBackground') === 'transparent' ? 'transparent' : undefined,
    editMode: dataText(node, 'editMode') || 'auto',
    layerMaxImages: splits && layers != null && layers !== '' ? Number(layers) : undefined,
  }
}

/** How a model is told of a selection: by a mask, by a veil over the picture, or in words. */
export function selectionWay(model: ModelEntry, editMode: string): string {
  if (editMode !== 'auto') return editMode
  return capabilityProfile(model).nativeMask ? 'mask' : 'markup'
}

export interface ImageRequest {
  /** The source included. */
  referenceCount: number
  hasSelection: boolean
  options: ImageOptions
}

/** The message for the first thing asked that the model cannot do. */
export function checkImageOptions(
  model: ModelEntry,
  { referenceCount, hasSelection, options }: ImageRequest,
): string | undefined {
  const can = capabilityProfile(model)
  const { operation, background, editMode, layerMaxImages } = options
  const rules: [boolean, string][] = [
    [referenceCount === 0 && !can.textToImage, '当前模型需要至少一张原图'],
    [referenceCount > 0 && !can.imageEdit, '当前模型或线路不支持参考图编辑'],
    [
      operation === 'layers' &&
        (can.maxLayers === 0 || referenceCount !== 1 || hasSelection || background !== undefined),
      '图层拆分需要支持拆层的模型、一张原图，不能同时使用选区或透明背景',
    ],
    [
      layerMaxImages !== undefined &&
        !(
          Number.isInteger(layerMaxImages) &&
          layerMaxImages >= 2 &&
          layerMaxImages <= can.maxLayers + 1
        ),
      '图层输出数量超出当前模型限制',
    ],
    [background !== undefined && !can.transparency, '当前模型或线路不支持透明背景'],
    [
      background !== undefined && can.transparency === 'rgba-input' && referenceCount !== 1,
      '当前模型的透明输出需要一张带透明通道的 PNG 原图',
    ],
    [hasSelection && editMode === 'mask' && !can.nativeMask, '当前模型或线路不支持原生蒙版'],
    [hasSelection && editMode === 'markup' && !can.markup, '当前模型或线路不支持标记编辑'],
    [hasSelection && !can.nativeMask && !can.imageEdit, '当前模型或线路不支持选区编辑'],
  ]
  return rules.find(([isBroken]) => isBroken)?.[1]
}
