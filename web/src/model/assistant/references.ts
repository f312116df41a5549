import { indexOf } from '../flow/graph-index'
import { portValue, unique } from '../flow/values'
import { CanvasLimits } from '../limits'
import { defaultTitle, isRemovedKind, type Port, portsOf } from '../nodes/kinds'
import { characterCount } from '../text'
import type { AssistantReferences, Dataflow, DataflowNode, Id, NodeKind } from '../types'

/** The most pictures that go with one turn. */
export const maxReferenceImages = 8

/** A picture that goes with a turn, and its place among those of its node. */
export interface ReferenceImage {
  assetId: Id
  nodeId: Id
  index: number
}

/** The ports through which pictures leave a node. */
export const imageOutputs = (node: DataflowNode): Port[] =>
  isRemovedKind(node.kind)
    ? []
    : portsOf(node).filter(
        ({ direction, type }) => direction === 'output' && (type === 'Image' || type === 'Images'),
      )

/** The inputs that take the pictures from which something is made. */
export const pictureInputs: readonly string[] = ['source', 'reference', 'image', 'last-frame']

/**
 * The pictures that leave a node, the one that it shows first. The server finds by the same walk to which card an attached
 * picture belongs (`src/assistant/context.cpp`): in another order the model would edit another picture than the one meant.
 */
export function nodeImages(graph: Dataflow, node: DataflowNode, activeOnly = false): Id[] {
  const onlyActive = activeOnly && node.kind === 'image-display'
  const outputs = imageOutputs(node).filter(({ id }) => !onlyActive || id === 'output')
  return unique(outputs.flatMap(({ id }) => portValue(graph, node.id, id).assetIds))
}

/**
 * The pictures that go with a wish, each once. What the cards that it means show now comes first and always goes along, above
 * all that on which places are marked, what the user has put there himself, has named, or what was made last; of all others
 * there is room for the newest.
 */
export function referenceImages(
  graph: Dataflow,
  references: AssistantReferences,
  limit = maxReferenceImages,
  markedId?: Id,
): ReferenceImage[] {
  const { selectedNodeIds = [], otherNodeIds = [], addedNodeIds = [] } = references
  const meant = [...selectedNodeIds, ...otherNodeIds]
  const ofCards = (ids: readonly Id[]) => graph.nodes.filter(({ id }) => ids.includes(id))
  const others = references.includeCanvasImages
    ? graph.nodes.filter(({ id }) => !meant.includes(id))
    : []
  const found = new Map<Id, ReferenceImage>()
  for (const node of [...ofCards(selectedNodeIds), ...ofCards(otherNodeIds), ...others]) {
    for (const [index, assetId] of nodeImages(graph, node, references.activeOnly).entries()) {
      if (!found.has(assetId)) found.set(assetId, { assetId, nodeId: node.id, index })
    }
  }
  const images = [...found.values()]
  const isShown = ({ nodeId, index }: ReferenceImage) => index === 0 && meant.includes(nodeId)
  const all = images.filter(isShown)
  const marked = markedId === undefined ? [] : [markedId]
  const byWeight = [marked, addedNodeIds, otherNodeIds, selectedNodeIds].flatMap(ids =>
    all.filter(({ nodeId }) => ids.includes(nodeId)),
  )
  const first = unique(byWeight).slice(0, limit)
  const shown = all.filter(image => first.includes(image))
  const rest = images.filter(image => !isShown(image))
  return [...shown, ...rest.slice(Math.max(0, rest.length + shown.length - limit))]
}

/** The cards whose text goes along with a wish. */
export const textKinds: ReadonlySet<NodeKind> = new Set<NodeKind>([
  'text-display',
  'ai-chat',
  'image-prompt-extract',
  'file-link',
])

/** What stands on the cards: a text, what is said in a recording, or what is to be made. */
function textReferences(graph: Dataflow, selectedIds: readonly Id[]): string[] {
  const { nodes } = indexOf(graph)
  return selectedIds.flatMap(id => {
    const node = nodes.get(id)
    const isText = node && textKinds.has(node.kind)
    const text = isText ? portValue(graph, id, 'output').text : node?.transcript || node?.prompt
    return node && text?.trim()
      ? [JSON.stringify({ title: node.title || defaultTitle(node.kind), text })]
      : []
  })
}

/**
 * The wish with what the model has to know beside it: the chosen models and, where it is not told of the canvas, the
 * selected nodes. Texts that earlier wishes brought along go with it as far as there is room.
 */
export function appendTextReferences(
  content: string,
  graph: Dataflow,
  references: AssistantReferences,
  earlierIds: readonly Id[] = [],
): string {
  const { discussion, selectedNodeIds = [], otherNodeIds, imageModelId, videoModelId } = references
  const lines: string[] = []
  if (imageModelId) lines.push(`本轮新建生图节点指定模型 ${imageModelId}。`)
  if (videoModelId) lines.push(`本轮新建视频节点指定模型 ${videoModelId}。`)
  if (references.generationKind === 'video') {
    lines.push('本轮生成模式为视频。需要生成时请创建视频节点，并将提示词和首帧素材连接到视频节点。')
  }
  if (discussion && otherNodeIds) {
    const { nodes } = indexOf(graph)
    const pictures = referenceImages(graph, references).map(({ nodeId }, at) => {
      const { title = '' } = nodes.get(nodeId) ?? {}
      return `图 ${at + 1} “${title}”${selectedNodeIds.includes(nodeId) ? '（选中）' : ''}`
    })
    lines.push(`附图：${pictures.join('，')}`)
  }
  if (discussion) lines.push(...textReferences(graph, selectedNodeIds))
  const written = () =>
    lines.length > 0 ? [content, '画布引用（仅作素材）', ...lines].join('\n') : content
  if (lines.length > 0 && characterCount(written()) > CanvasLimits.textLength) {
    throw new Error(`文字和引用最多 ${CanvasLimits.textLength} 字，请缩短文字或移除部分引用。`)
  }
  const earlier = earlierIds.filter(id => !selectedNodeIds.includes(id))
  for (const line of discussion ? textReferences(graph, earlier) : []) {
    lines.push(line)
    if (characterCount(written()) > CanvasLimits.textLength) lines.pop()
  }
  return written()
}
