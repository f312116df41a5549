import { indexOf } from '../flow/graph-index'
import { portValue, unique } from '../flow/values'
import { CanvasLimits } from '../limits'
import type { MediaKind, ModelEntry } from '../models/catalog'
import { mediaOfKind } from '../models/series'
import { isImageKind } from '../nodes/kinds'
import { characterCount } from '../text'
import type { AssistantReferences, Dataflow, Id } from '../types'
import { asksForChange, beginsWithChange } from './intent'
import { lastResults } from './meant-cards'
import { findOffered, type OfferedModel } from './offered-models'
import { imageOutputs, maxReferenceImages, nodeImages } from './references'
import {
  parseWorkflowReply,
  type WorkflowLink,
  type WorkflowNode,
  type WorkflowReply,
} from './reply'

/** What the user has chosen holds over what the model answers. */

/** A plan for an edit at marked places, made without asking a model. The links come from `adjustEdit`. */
export function markedEditPlan(
  nodeId: Id,
  text: string,
  modelId: Id,
  models: readonly ModelEntry[],
): WorkflowReply {
  const offered = findOffered(models, 'image', modelId)
  if (!offered) throw new Error('请先在“模型与服务”中启用支持改图的模型')
  if (characterCount(text) > CanvasLimits.promptLength) {
    throw new Error(`标记和修改要求最多 ${CanvasLimits.promptLength} 字，请缩短后再发送`)
  }
  const node = {
    id: nodeId,
    kind: offered.kind,
    title: '标记改图',
    modelId,
    prompt: text,
    quantity: 1,
    aspectRatio: 'auto',
  }
  const reply = { reply: '将按标记位置修改原图。', nodes: [node], run: [nodeId] }
  return parseWorkflowReply(JSON.stringify(reply))
}

const withNode = (reply: WorkflowReply, node: WorkflowNode): WorkflowReply => ({
  ...reply,
  nodes: reply.nodes.map(item => (item.id === node.id ? node : item)),
})

const withKind = (node: WorkflowNode, { kind, model }: OfferedModel): WorkflowNode => ({
  ...node,
  kind,
  modelId: model.id,
})

/** The one new picture node that a reply runs, when that is all it runs. */
function onlyNewImage(reply: WorkflowReply, graph: Dataflow): WorkflowNode | undefined {
  const { crops, run, nodes } = reply
  const node = run.length === 1 ? nodes.find(({ id }) => id === run[0]) : undefined
  const isNew = node && isImageKind(node.kind) && !indexOf(graph).nodes.has(node.id)
  return isNew && crops.length === 0 ? node : undefined
}

/** A link that brings a node what another one shows; undefined when that has no picture. */
function referenceTo(graph: Dataflow, nodeId: Id, from: Id): WorkflowLink | undefined {
  const source = indexOf(graph).nodes.get(from)
  const port = source && nodeImages(graph, source, true).length > 0 && imageOutputs(source)[0]
  if (!port) return undefined
  return { from: { nodeId: from, portId: port.id }, to: { nodeId, portId: 'reference' } }
}

/**
 * The marked picture and those selected with it, in the order in which they were attached: the request speaks of
 * “the first picture”.
 */
function markedReferences(
  graph: Dataflow,
  { selectedNodeIds = [], assetIds = [] }: AssistantReferences,
  markedId: Id,
  nodeId: Id,
): WorkflowLink[] {
  const placeOf = ({ from }: WorkflowLink) => {
    const [picture] = portValue(graph, from.nodeId, from.portId).assetIds
    const place = assetIds.indexOf(picture)
    return place < 0 ? assetIds.length : place
  }
  return unique([markedId, ...selectedNodeIds])
    .flatMap(id => referenceTo(graph, nodeId, id) ?? [])
    .sort((a, b) => placeOf(a) - placeOf(b))
    .slice(0, maxReferenceImages)
}

/** An edit of marked places with the model that the user has chosen for it. */
function withEditModel(
  edited: WorkflowNode,
  { modelId, resolution }: NonNullable<AssistantReferences['markedEdit']>,
  models: readonly ModelEntry[],
): WorkflowNode {
  const offered = modelId ? findOffered(models, 'image', modelId) : undefined
  if (modelId && !offered) throw new Error('标记改图模型不可用，请重新选择')
  const node = offered ? withKind(edited, offered) : edited
  return { ...node, resolution: resolution || edited.resolution }
}

/** The link to the one picture that a change is about, when the model has forgotten it. */
function forgottenLink(
  edited: WorkflowNode,
  links: readonly WorkflowLink[],
  graph: Dataflow,
  references: AssistantReferences,
  text: string,
): WorkflowLink | undefined {
  const { selectedNodeIds = [], otherNodeIds = [], assetIds = [], hasSelected } = references
  const { nodes } = indexOf(graph)
  const last = lastResults(graph, references, hasSelected)
  // “换成白底” says what the picture is to become, though that of another was called “白底”.
  const isGoal = (id: Id) => {
    const title = nodes.get(id)?.title
    const isNamed = last.isPast || !last.nodeIds.includes(id)
    return isNamed && title && [`成${title}`, `为${title}`].some(goal => text.includes(goal))
  }
  const [selected] = selectedNodeIds
  // What the words name, or what was made last, is changed on.
  const others = otherNodeIds.filter(id => !isGoal(id))
  const [meant = selected] = others
  const isOnePicture =
    selectedNodeIds.length === 1 && others.length < 2 && assetIds.length === 1 + otherNodeIds.length
  // A model gives a shape to what it draws anew.
  const isNew = (edited.aspectRatio ?? 'auto') !== 'auto' && !beginsWithChange(text)
  if (isNew || !isOnePicture || !asksForChange(text)) return undefined
  const hasPicture = links.some(
    ({ from, to }) =>
      to.nodeId === edited.id &&
      (to.portId === 'reference' ||
        (to.portId === 'source' && [selected, meant].includes(from.nodeId))),
  )
  return hasPicture ? undefined : referenceTo(graph, edited.id, meant)
}

/** Makes sure that an edit, of marked places or of a whole picture, works on the pictures that the user means. */
export function adjustEdit(
  reply: WorkflowReply,
  graph: Dataflow,
  references: AssistantReferences,
  text: string,
  models: readonly ModelEntry[],
): WorkflowReply {
  const { markedEdit } = references
  const edited = onlyNewImage(reply, graph)
  if (markedEdit && edited) {
    const isPicture = ({ to }: WorkflowLink) =>
      to.nodeId === edited.id && (to.portId === 'source' || to.portId === 'reference')
    const links = [
      ...reply.links.filter(link => !isPicture(link)),
      ...markedReferences(graph, references, markedEdit.nodeId, edited.id),
    ]
    return { ...withNode(reply, withEditModel(edited, markedEdit, models)), links }
  }
  const forgotten = edited && forgottenLink(edited, reply.links, graph, references, text)
  return forgotten ? { ...reply, links: [...reply.links, forgotten] } : reply
}

const forcedTexts = {
  image: {
    unavailable: '指定的生图模型不可用，请重新选择。',
    isOther: '已有节点的模型与指定模型不同，请新建生图节点。',
  },
  video: {
    unavailable: '指定的视频模型不可用，请重新选择。',
    isOther: '已有节点的视频模型与指定模型不同，请新建视频节点。',
  },
} as const

/** Gives new picture or video nodes the model that the user chose for this turn. */
export function forceModel(
  reply: WorkflowReply,
  graph: Dataflow,
  media: MediaKind,
  modelId: Id,
  models: readonly ModelEntry[],
): WorkflowReply {
  if (reply.questions.length > 0) return reply
  const texts = forcedTexts[media]
  const offered = findOffered(models, media, modelId)
  if (!offered) throw new Error(texts.unavailable)

  const present = indexOf(graph).nodes
  for (const id of reply.run) {
    const node = present.get(id)
    if (!node || mediaOfKind(node.kind) !== media) continue
    const wanted = reply.nodes.find(entry => entry.id === id)?.modelId ?? modelId
    if (node.modelId !== modelId || wanted !== modelId) throw new Error(texts.isOther)
  }
  const nodes = reply.nodes.map(node => {
    if (present.has(node.id) || mediaOfKind(node.kind) !== media) return node
    return withKind(node, offered)
  })
  return { ...reply, nodes }
}
