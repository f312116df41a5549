import {
  checkWires,
  type ImageRunInputs,
  imageRunInputs,
  runPrompt,
  videoRunInputs,
} from '../model/flow/run-inputs'
import { CanvasLimits } from '../model/limits'
import {
  canOutpaint,
  checkImageOptions,
  imageOptionsOf,
  maxInputImages,
} from '../model/models/capabilities'
import type { ModelCatalogView, ModelEntry } from '../model/models/catalog'
import { serviceModelId } from '../model/models/services'
import { nodeResolution, takesVideoModes } from '../model/models/traits'
import { isImageKind } from '../model/nodes/kinds'
import { dataText } from '../model/nodes/node-data'
import { characterCount } from '../model/text'
import type { Dataflow, DataflowNode, Id } from '../model/types'

export const videoModeOf = (node: DataflowNode): string =>
  dataText(node, 'videoInputMode') || 'frames'

/** MiniMax gives a film the shape of the pictures that begin and end it, whatever is asked. */
export const followsFrame = (graph: Dataflow, node: DataflowNode, model: ModelEntry): boolean =>
  takesVideoModes(model) &&
  videoModeOf(node) === 'frames' &&
  videoRunInputs(graph, node.id).firstFrame !== undefined

export const isOutpaint = (node: DataflowNode): boolean =>
  dataText(node, 'operation') === 'outpaint'

/** The images of an image node as they are sent: the source first. */
export const sentImages = ({ source, images }: ImageRunInputs): Id[] =>
  source ? [source, ...images] : images

/** Throws the message for the first thing that keeps a node from running with this model. */
export function checkNodeRunnable(
  graph: Dataflow,
  node: DataflowNode,
  model?: ModelEntry,
): asserts model is ModelEntry {
  if (!model) throw new Error('请在“模型与服务”中启用该系列模型并绑定 API')
  if (model.refusal) throw new Error(model.refusal)
  checkWires(graph, node)
  const isImage = isImageKind(node.kind)
  // The gathering itself refuses inputs that contradict each other.
  const inputs = isImage ? imageRunInputs(graph, node.id) : undefined
  if (!runPrompt(graph, node) && imageOptionsOf(node).operation !== 'layers') {
    throw new Error('请填写提示词或接入文本')
  }
  const refusal = inputs ? imageRefusal(node, model, inputs) : videoRefusal(graph, node, model)
  if (refusal) throw new Error(refusal)
}

/** The same for a text that is to be spoken. Gives the model that speaks it. */
export function checkSpeech(graph: Dataflow, node: DataflowNode, known: ModelCatalogView): Id {
  const modelId = serviceModelId(known, 'speech', node.modelId)
  if (!modelId) {
    throw new Error(known.assistantModels.speech?.refusal ?? '请在“模型与服务”中启用语音模型')
  }
  checkWires(graph, node)
  const length = characterCount(runPrompt(graph, node))
  if (length === 0) throw new Error('请填写提示词或接入文本')
  const most = CanvasLimits.promptLength
  if (length > most) throw new Error(`朗读文本最多 ${most} 字，现有 ${length} 字`)
  return modelId
}

function imageRefusal(
  node: DataflowNode,
  model: ModelEntry,
  inputs: ImageRunInputs,
): string | undefined {
  const options = imageOptionsOf(node)
  const referenceCount = sentImages(inputs).length
  const hasSelection = inputs.mask !== undefined
  const limit = maxInputImages(model)
  if (referenceCount > limit) {
    return limit === 0
      ? '当前模型不接受参考图，请移除图像或换用其他模型'
      : `当前模型最多接入 ${limit} 张图像，当前为 ${referenceCount} 张`
  }
  if (referenceCount > 0 && model.editsAt4K === false && nodeResolution(node, model) === '4K') {
    return '当前模型修改图片时不支持 4K，请选择较低的清晰度'
  }
  if (isOutpaint(node)) {
    if (hasSelection || options.operation) return '扩图不能同时使用独立选区或图层拆分'
    if (referenceCount === 0) return '请先连接一张原图'
    if (!canOutpaint(model)) return '当前模型不支持扩图'
  }
  return checkImageOptions(model, { referenceCount, hasSelection, options })
}

function videoRefusal(graph: Dataflow, node: DataflowNode, model: ModelEntry): string | undefined {
  const hasModes = takesVideoModes(model)
  const mode = videoModeOf(node)
  if (hasModes && mode !== 'frames' && mode !== 'references') {
    return '视频输入方式无效，请重新选择'
  }
  const { firstFrame, lastFrame, referenceImages, referenceVideos } = videoRunInputs(graph, node.id)
  const isFrames = hasModes && mode === 'frames'
  if (isFrames && referenceImages.length + referenceVideos.length > 0) {
    return '请切换到“多模态参考”模式后接入参考图像或参考视频'
  }
  if (referenceVideos.length > 0) {
    if (!hasModes && !model.videoV1VideoReferenceField) {
      return '当前模型不支持参考视频，请断开它或更换模型'
    }
    const limit = hasModes ? 3 : 1
    if (referenceVideos.length > limit) return `当前模型最多接入 ${limit} 个参考视频`
  }
  const count = [firstFrame, lastFrame].filter(Boolean).length + referenceImages.length
  const { least = 0, most: limit = 2, references = 0 } = model.pictures ?? {}
  if (count < least) return '当前模型由图像生成视频，请先接入一张图像'
  if (count > limit) {
    return limit === 0
      ? '当前模型只由文字生成视频，不接受图像；请移除图像，或换用图生视频模型'
      : `当前模型最多接入 ${limit} 张视频输入图像，当前为 ${count} 张`
  }
  if (hasModes && !isFrames) return undefined
  // Pictures go out in a row: the first one begins the film, the second one ends it.
  if (lastFrame && !firstFrame) return '只接入了尾帧，请把开头的画面接到“首帧”'
  const mayBeReferences = references > 0 && count >= references
  // Some makers know frames only as long as there are no more pictures than these.
  if (mayBeReferences && references > 2 && firstFrame && referenceImages.length > 0) {
    return `接入 ${references} 张或更多图像时，当前模型会把首帧也当作参考图；请只接“首帧”和“尾帧”，或把图像都接到“参考图像”`
  }
  if (count < 2 || lastFrame || mayBeReferences) return undefined
  const otherWay =
    references > 0 && references <= limit
      ? `接入至少 ${references} 张参考图像`
      : '换用支持多模态参考的模型'
  return `当前模型会把前两张图像用作首帧和尾帧；请改接“首帧”和“尾帧”，或${otherWay}`
}
