import { indexOf } from '../flow/graph-index'
import { ownAssets } from '../flow/values'
import { updateNode } from '../graph/edit'
import { capabilityProfile } from '../models/capabilities'
import { mediaOfKind, modelSeries } from '../models/series'
import { nodeAspect, nodeResolution } from '../models/traits'
import { defaultTitle, isAiKind, newNode, paletteWidth } from '../nodes/kinds'
import { type NodeData, withData } from '../nodes/node-data'
import { busyState } from '../nodes/run-state'
import type { Dataflow, DataflowNode, Id, Point } from '../types'
import { chooseOffered, hasResolution, type OfferedModels } from './offered-models'
import { isCreatable, type WorkflowNode } from './reply'

/** New nodes lie in rows of three, far enough apart for the cards of their results. */
const columns = 3
const columnWidth = 1040
const rowHeight = 560

/** Whether a change could lose or pay twice for what a node has ordered. */
export const isBusy = (node: DataflowNode): boolean =>
  busyState(node, node.status === 'running') !== 'no'

const settings = ['prompt', 'modelId', 'aspectRatio', 'resolution', 'quantity'] as const

/** Gives a picture or video node its model and what that has to know. */
function withModel(
  node: DataflowNode,
  entry: WorkflowNode,
  isNew: boolean,
  offered: OfferedModels,
): DataflowNode {
  const present = isNew ? undefined : node
  const chosen = chooseOffered(offered, node.kind, entry.modelId ?? node.modelId, present)
  if (!chosen) throw new Error('工作流使用了不可用的模型，请在“模型与服务”中检查')
  const { kind, model } = chosen
  if (entry.resolution && !hasResolution(model, entry.resolution)) {
    throw new Error('工作流的分辨率不受当前模型支持')
  }
  const data: NodeData = {
    resolution: entry.resolution || nodeResolution(node, model) || null,
    ...(entry.aspectRatio && { aspectRatio: nodeAspect(node, model) }),
    ...(model.id !== node.modelId && {
      modelSeries: modelSeries(model) ?? null,
      maskCapable: capabilityProfile(model).nativeMask,
    }),
  }
  if (!isNew && entry.modelId === undefined) return withData(node, data, { modelId: model.id })
  const title = node.title === defaultTitle(node.kind) ? defaultTitle(kind) : node.title
  return withData(node, data, { kind, title, modelId: model.id, providerModelId: undefined })
}

function withEntry(
  node: DataflowNode,
  entry: WorkflowNode,
  isNew: boolean,
  offered: OfferedModels,
): DataflowNode {
  const { title, prompt, collapsed, position, aspectRatio, quantity } = entry
  const changed = withData(
    node,
    {
      ...(aspectRatio && { aspectRatio }),
      ...(quantity && { quantity }),
      // Typed text stands before what is wired in.
      ...(node.kind === 'text-display' && prompt !== undefined && { followInput: false }),
    },
    {
      ...position,
      ...(title !== undefined && { title }),
      ...(prompt !== undefined && { prompt }),
      ...(collapsed !== undefined && { collapsed }),
    },
  )
  // A node that is only moved or named keeps its model, be that offered or not.
  if (!isNew && settings.every(key => entry[key] === undefined)) return changed
  if (mediaOfKind(node.kind)) return withModel(changed, entry, isNew, offered)
  const { speech } = offered.modelDefaults
  const modelId = entry.modelId ?? node.modelId ?? (node.kind === 'ai-tts' ? speech : undefined)
  return modelId ? { ...changed, modelId } : changed
}

/** Whether a node gives, or would make, something else. */
function givesOther(before: DataflowNode, after: DataflowNode): boolean {
  const keys = Object.keys(after.data ?? {}) as (keyof NodeData)[]
  return (
    before.prompt !== after.prompt ||
    before.modelId !== after.modelId ||
    keys.some(key => (before.data?.[key] ?? null) !== (after.data?.[key] ?? null))
  )
}

export interface AppliedNodes {
  graph: Dataflow
  /** The nodes by the ids that the reply calls them. */
  ids: ReadonlyMap<string, Id>
  /** Present nodes that give something else from now on. */
  changed: ReadonlySet<Id>
}

/** Makes and changes the nodes of a reply. */
export function applyNodes(
  before: Dataflow,
  entries: readonly WorkflowNode[],
  { offered, origin, newId }: { offered: OfferedModels; origin: Point; newId: () => Id },
): AppliedNodes {
  const ids = new Map<string, Id>()
  const changed = new Set<Id>()
  let graph = before
  for (const [n, entry] of entries.entries()) {
    if (ids.has(entry.id)) throw new Error('工作流包含重复节点')
    const present = indexOf(before).nodes.get(entry.id)
    if (!present) {
      if (!isCreatable(entry.kind)) throw new Error('此类节点由专用编辑器创建，AI 不能创建')
      const place = {
        x: origin.x + (n % columns) * columnWidth,
        y: origin.y + Math.floor(n / columns) * rowHeight,
      }
      const id = newId()
      const made = newNode(entry.kind, id, entry.position ?? place)
      const node = withEntry({ ...made, width: paletteWidth(made.kind) }, entry, true, offered)
      ids.set(entry.id, id)
      graph = { ...graph, nodes: [...graph.nodes, node] }
      continue
    }
    if (present.kind !== entry.kind || isBusy(present)) {
      throw new Error('节点正在运行或类型已改变，请完成后重试')
    }
    const node = withEntry(present, entry, false, offered)
    ids.set(entry.id, node.id)
    if (givesOther(present, node)) changed.add(node.id)
    graph = updateNode(graph, node.id, () =>
      changed.has(node.id) && isAiKind(node.kind)
        ? { ...node, status: ownAssets(node).length > 0 ? 'stale' : 'idle' }
        : node,
    )
  }
  return { graph, ids, changed }
}
