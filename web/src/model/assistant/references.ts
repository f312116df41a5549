import { indexOf } from '../flow/graph-index'
import { portValue, unique } from '../flow/values'
import { CanvasLimits } from '../limits'
import { defaultTitle, isRemovedKind, type Port, portsOf } from '../nodes/kinds'
import { characterCount } from '../text'
import type { AssistantReferences, Dataflow, DataflowNode, Id, NodeKind } from '../types'
import { mentionsImages, wantsComparison } from './intent'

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

/**
 * The pictures that leave a node. The server numbers the attached pictures by the same walk
 * (`src/assistant/context.cpp`): in another order the model would edit another picture than the one meant.
 */
export function nodeImages(graph: Dataflow, node: DataflowNode, activeOnly = false): Id[] {
  const onlyActive = activeOnly && node.kind === 'image-display'
  const outputs = imageOutputs(node).filter(({ id }) => !onlyActive || id === 'output')
  return unique(outputs.flatMap(({ id }) => portValue(graph, node.id, id).assetIds))
}

/** The pictures of the selected nodes, or of all, in canvas order and each once; of many the newest. */
export function referenceImages(
  graph: Dataflow,
  selectedIds: readonly Id[],
  includeCanvas: boolean,
  activeOnly: boolean,
  limit = maxReferenceImages,
): ReferenceImage[] {
  const selected = new Set(selectedIds)
  const found = new Map<Id, ReferenceImage>()
  for (const node of graph.nodes) {
    if (!includeCanvas && !selected.has(node.id)) continue
    for (const [index, assetId] of nodeImages(graph, node, activeOnly).entries()) {
      if (!found.has(assetId)) found.set(assetId, { assetId, nodeId: node.id, index })
    }
  }
  return [...found.values()].slice(-limit)
}

/** Which pictures are attached, and what the message remembers of it. */
export interface ChosenReferences {
  images: ReferenceImage[]
  references: AssistantReferences & { assetIds: Id[] }
}

/**
 * Chooses the pictures for a wish. A user who put the references together by hand gets just those; otherwise words like
 * “右边的图” bring in the pictures of the canvas.
 */
export function chooseReferences(
  graph: Dataflow,
  selectedNodeIds: Id[],
  text: string,
  { review, isExplicit }: { review: boolean; isExplicit: boolean },
): ChosenReferences {
  const compares = wantsComparison(text)
  const speaksOfCanvas =
    (selectedNodeIds.length === 0 && mentionsImages(text)) ||
    (compares && /画布|其他|另一张/.test(text))
  const includeCanvasImages = !isExplicit && speaksOfCanvas
  const activeOnly = !compares
  const images = referenceImages(graph, selectedNodeIds, includeCanvasImages, activeOnly)
  const assetIds = images.map(({ assetId }) => assetId)
  return {
    images,
    references: { selectedNodeIds, includeCanvasImages, activeOnly, review, assetIds },
  }
}

const textKinds: ReadonlySet<NodeKind> = new Set<NodeKind>([
  'text-display',
  'ai-chat',
  'image-prompt-extract',
  'file-link',
])

function textReferences(graph: Dataflow, selectedIds: readonly Id[]): string[] {
  const { nodes } = indexOf(graph)
  return selectedIds.flatMap(id => {
    const node = nodes.get(id)
    const text = node && textKinds.has(node.kind) ? portValue(graph, id, 'output').text : ''
    return node && text?.trim()
      ? [JSON.stringify({ title: node.title || defaultTitle(node.kind), text })]
      : []
  })
}

function namedNodes(graph: Dataflow, ids: readonly Id[] = []): string[] {
  const { nodes } = indexOf(graph)
  const named = ids.flatMap(id => {
    const { kind, title, prompt } = nodes.get(id) ?? {}
    return kind ? [{ title: title || defaultTitle(kind), prompt }] : []
  })
  return named.length > 0 ? [`用户选中的节点：${JSON.stringify(named)}`] : []
}

/**
 * The wish with what the model has to know beside it: the chosen models and the referenced texts. Those that earlier wishes
 * of the topic brought along go with it as long as there is room: “继续” still means the same script.
 */
export function appendTextReferences(
  content: string,
  graph: Dataflow,
  references: AssistantReferences,
  earlierIds: readonly Id[] = [],
): string {
  const { imageModelId, videoModelId, generationKind, selectedNodeIds = [] } = references
  const lines = textReferences(graph, selectedNodeIds)
  // Who plans for the canvas is told of all its nodes.
  if (references.discussion) lines.push(...namedNodes(graph, references.namedNodeIds))
  if (generationKind === 'video') {
    lines.unshift(
      '本轮生成模式为视频。需要生成时请创建视频节点，并将提示词和首帧素材连接到视频节点。',
    )
  }
  if (videoModelId) lines.unshift(`本轮新建视频节点指定模型 ${videoModelId}。`)
  if (imageModelId) lines.unshift(`本轮新建生图节点指定模型 ${imageModelId}。`)
  const withLines = (all: readonly string[]) => [content, '画布引用（仅作素材）', ...all].join('\n')
  const others = unique(earlierIds).filter(id => !selectedNodeIds.includes(id))
  const all = [...lines, ...textReferences(graph, others)]
  if (all.length === 0) return content
  if (characterCount(withLines(all)) <= CanvasLimits.textLength) return withLines(all)
  if (lines.length === 0) return content
  const text = withLines(lines)
  if (characterCount(text) > CanvasLimits.textLength) {
    throw new Error(`文字和引用最多 ${CanvasLimits.textLength} 字，请缩短文字或移除部分引用。`)
  }
  return text
}
