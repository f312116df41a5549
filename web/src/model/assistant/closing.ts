import { indexOf } from '../flow/graph-index'
import { ownAssets, portValue, unique } from '../flow/values'
import { newId } from '../new-id'
import { defaultTitle, isDisplayKind, isImageKind } from '../nodes/kinds'
import type { AssistantMessage, Dataflow, DataflowNode, Id } from '../types'
import type { AppliedWorkflow } from './apply'
import { maxReferenceImages, nodeImages } from './references'

const nodesOf = (graph: Dataflow, ids: readonly Id[]): DataflowNode[] =>
  ids.flatMap(id => indexOf(graph).nodes.get(id) ?? [])

/** A node that got less than it has ordered holds the reason. */
function runWords(nodes: readonly DataflowNode[]): string {
  const incomplete = nodes.filter(({ error }) => error)
  const done = nodes.length - incomplete.length
  const reasons = incomplete.map(
    ({ kind, title, error }) => `- ${title || defaultTitle(kind)}：${error}`,
  )
  const words = done > 0 ? `已完成 ${done} 个任务，结果已放入画布。` : '已收到的结果已放入画布。'
  return reasons.length > 0 ? [words, '未全部完成：', ...reasons].join('\n') : words
}

/**
 * The last word of a turn, with the way to what was made. `hasCompared` is false when a comparison was wanted and could not
 * be shown.
 */
export function closing(
  graph: Dataflow,
  { run, created }: Pick<AppliedWorkflow, 'run' | 'created'>,
  cropIds: readonly Id[],
  hasCompared?: boolean,
): AssistantMessage {
  const index = indexOf(graph)
  const results = unique(
    graph.links
      .filter(({ from }) => run.includes(from.nodeId))
      .map(({ to }) => to.nodeId)
      .filter(id => isDisplayKind(index.nodes.get(id)?.kind ?? '')),
  )
  const shown = results.length > 0 ? results : [...cropIds]
  const makers = nodesOf(graph, run)
  // A card for results may hold older ones as well.
  const pictures =
    run.length > 0
      ? makers.filter(({ kind }) => isImageKind(kind)).flatMap(ownAssets)
      : nodesOf(graph, shown).flatMap(node => nodeImages(graph, node))
  const content =
    run.length > 0
      ? runWords(makers)
      : cropIds.length > 0
        ? `已完成 ${cropIds.length} 次裁切，结果已放入画布。`
        : hasCompared === undefined
          ? '画布已更新。'
          : hasCompared
            ? '已打开图像对比。'
            : '你正在编辑，图像对比没有打开。'
  const assetIds = unique(pictures).slice(0, maxReferenceImages)
  return {
    id: newId(),
    role: 'assistant',
    content,
    references: { selectedNodeIds: shown, activeOnly: false, assetIds },
    nodeIds: unique([...shown, ...run, ...created]).slice(0, 32),
  }
}

export interface MadeMedium {
  assetId: Id
  nodeId: Id
  isFilm: boolean
}

/** What a turn has made, as far as the canvas still has it. A message itself names no more than a few pictures. */
export function madeOf(
  graph: Dataflow,
  { nodeIds = [], references }: AssistantMessage,
): { pictures: Id[]; media: MadeMedium[] } {
  const named = references?.assetIds ?? []
  const further =
    named.length < maxReferenceImages
      ? []
      : nodesOf(graph, nodeIds).filter(({ kind }) => isImageKind(kind))
  const media = nodesOf(graph, references?.selectedNodeIds ?? []).flatMap(({ id, kind }) => {
    if (kind !== 'video-display' && kind !== 'audio-display') return []
    const [assetId] = portValue(graph, id, 'output').assetIds
    return assetId ? [{ assetId, nodeId: id, isFilm: kind === 'video-display' }] : []
  })
  return { pictures: unique([...named, ...further.flatMap(ownAssets)]), media }
}
