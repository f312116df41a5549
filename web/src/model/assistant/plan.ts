import { filmQuality } from '../flow/film-quality'
import { indexOf } from '../flow/graph-index'
import { orderedCount } from '../flow/ordered-count'
import { runPrompt } from '../flow/run-inputs'
import { linkValue, unique } from '../flow/values'
import { imageOptionsOf } from '../models/capabilities'
import { nodeModel } from '../models/choices'
import { mediaOfKind } from '../models/series'
import { nodeAspect, nodeResolution, takesVideoModes } from '../models/traits'
import { defaultTitle, isImageKind } from '../nodes/kinds'
import { voiceName } from '../nodes/voices'
import { formatYuan, perLayer } from '../price'
import { cutText } from '../text'
import type { AssistantPlan, Dataflow, DataflowNode } from '../types'
import type { AppliedWorkflow } from './apply'
import { nameOf } from './crops'
import type { OfferedModels } from './offered-models'
import { pictureInputs } from './references'
import type { WorkflowReply } from './reply'

export type PlanStep = AssistantPlan['steps'][number]

const longestLabel = 160

const counted = (count: number, text: (count: number) => string) => (count > 0 ? [text(count)] : [])

function preparations(reply: WorkflowReply, { changes }: AppliedWorkflow): string[] {
  const { deleteNodes, notes, groups, wireStyle } = reply
  const split = (entries: { action: string }[]) => {
    const removed = entries.filter(({ action }) => action === 'delete').length
    return [entries.length - removed, removed]
  }
  const [writtenNotes, removedNotes] = split(notes)
  const [changedGroups, removedGroups] = split(groups)
  return [
    ...counted(changes.nodes, n => `设置 ${n} 个节点`),
    ...counted(changes.addedLinks, n => `连接 ${n} 条线`),
    ...counted(deleteNodes.length, n => `删除 ${n} 个节点`),
    ...counted(changes.removedLinks, n => `移除 ${n} 条连线`),
    ...counted(writtenNotes, () => '更新备注'),
    ...counted(changedGroups, () => '更新分组'),
    ...counted(removedNotes, n => `删除 ${n} 条备注`),
    ...counted(removedGroups, n => `删除 ${n} 个分组`),
    ...(wireStyle ? ['调整连线样式'] : []),
  ]
}

/** What a reply makes of the canvas: its runs are told and priced as the cards will order them. */
type Tried = Pick<AppliedWorkflow, 'graph' | 'run'>

const plannedRuns = ({ graph, run }: Tried): DataflowNode[] =>
  run.flatMap(id => indexOf(graph).nodes.get(id) ?? [])

/** Nobody knows how many layers there will be. */
const countLabel = (graph: Dataflow, node: DataflowNode): string =>
  imageOptionsOf(node).operation ? '拆分图层' : `${orderedCount(graph, node)} 张`

/** The model that a card orders from. */
function modelOf(node: DataflowNode, { models, modelDefaults }: OfferedModels) {
  const media = mediaOfKind(node.kind)
  return media && nodeModel(node, models, modelDefaults[media]).model
}

/**
 * From which pictures a node works, by the names of their cards and which or how many each stack brings: the user pays for a change
 * of these, and no others.
 */
function originLabel(graph: Dataflow, { id }: DataflowNode): string {
  const { nodes } = indexOf(graph)
  const names = graph.links
    .filter(({ to }) => to.nodeId === id && pictureInputs.includes(to.portId))
    .flatMap(link => {
      const from = nodes.get(link.from.nodeId)
      if (!from) return []
      const { assetIds } = linkValue(graph, link)
      if (assetIds.length === 1) return nameOf(graph, from.id, assetIds[0])
      const count = assetIds.length > 1 ? `（${assetIds.length} 张）` : ''
      return (from.title || defaultTitle(from.kind)) + count
    })
  return names.length > 0 ? `参考“${cutText(unique(names).join('、'), 40)}”` : ''
}

const voiceLabel = (node: DataflowNode): string => `音色“${voiceName(node)}”`

/** One line for what is made, and below it the request. */
function runLabel(
  graph: Dataflow,
  node: DataflowNode,
  number: number,
  offered: OfferedModels,
): string {
  const title = node.title === defaultTitle(node.kind) ? '' : (node.title ?? '').trim()
  const prompt = runPrompt(graph, node)
  const model = modelOf(node, offered)
  const hasFrame = graph.links.some(({ to }) => to.nodeId === node.id && to.portId === 'image')
  // MiniMax gives a film the shape of its first frame.
  const isFramed = hasFrame && model !== undefined && takesVideoModes(model)
  const aspect = model && !isFramed && nodeAspect(node, model)
  const parts = [
    cutText(title, 36) || `任务 ${number}`,
    isImageKind(node.kind) && countLabel(graph, node),
    aspect !== 'auto' && aspect,
    model && nodeResolution(node, model),
    node.kind === 'ai-tts' && voiceLabel(node),
    originLabel(graph, node),
  ]
  const request = cutText(prompt, 72) === prompt ? prompt : `${cutText(prompt, 71)}…`
  const lines = [parts.filter(Boolean).join(' · '), prompt === title ? '' : request]
  return cutText(`生成 · ${lines.filter(Boolean).join('\n')}`, longestLabel)
}

export const runStepId = (index: number): string => `run-${index + 1}`
/** Whether a step orders something that costs money. */
export const isRunStep = (id: string): boolean => id.startsWith('run-')

/** What a reply does on the canvas, step by step; empty when it only talks. */
export function planSteps(
  reply: WorkflowReply,
  tried: AppliedWorkflow,
  offered: OfferedModels,
): PlanStep[] {
  const { crops, comparisons } = reply
  const prepared = preparations(reply, tried)
  const step = (id: string, label: string): PlanStep => ({ id, label, status: 'waiting' })
  return [
    ...(crops.length > 0 ? [step('crop', `裁切 ${crops.length} 份素材`)] : []),
    ...(prepared.length > 0 ? [step('prepare', prepared.join('，'))] : []),
    ...plannedRuns(tried).map((node, n) =>
      step(runStepId(n), runLabel(tried.graph, node, n + 1, offered)),
    ),
    ...(comparisons.length > 0 ? [step('compare', '打开图像对比')] : []),
  ]
}

export const planTitle = ({ plan }: WorkflowReply): string => plan?.title ?? '画布操作'

/** Where a plan stands. `isActive` while its turn runs; a stored plan may have been left in the middle. */
export function planStatus(
  { steps }: AssistantPlan,
  { isAwaiting = false, isActive = false }: { isAwaiting?: boolean; isActive?: boolean } = {},
): string {
  const has = (status: PlanStep['status']) => steps.some(step => step.status === status)
  const done = steps.filter(({ status }) => status === 'done').length
  if (isAwaiting) return '待确认'
  if (has('failed')) return '执行失败'
  if (has('stopped')) return '已停止'
  if (has('running') && !isActive) return '执行已中断'
  if (done === steps.length) return '已完成'
  if (isActive) return `已完成 ${done}/${steps.length} 步`
  return done > 0 ? '已中断' : '未执行'
}

export interface CostQuote {
  /** `cost` is in yuan; null when nobody knows. Layers are paid each. */
  runs: { label: string; cost: number | null; isPerLayer?: boolean }[]
  amount: string
}

function quoteRun(
  graph: Dataflow,
  node: DataflowNode,
  offered: OfferedModels,
): CostQuote['runs'][number] {
  const media = mediaOfKind(node.kind)
  if (!media) return { label: `语音合成 · ${voiceLabel(node)}`, cost: null }
  const model = modelOf(node, offered)
  const resolution = model ? nodeResolution(node, model) : ''
  const name = model?.label ?? (media === 'image' ? '图像生成' : '视频生成')
  const detail =
    media === 'image' ? countLabel(graph, node) : model && filmQuality(graph, node, model)
  const parts = [name, resolution, detail, originLabel(graph, node)]
  const label = parts.filter(Boolean).join(' · ')
  const price = media === 'image' ? model?.imagePricesYuan?.[resolution] : undefined
  if (price == null) return { label, cost: null }
  return imageOptionsOf(node).operation
    ? { label, cost: price, isPerLayer: true }
    : { label, cost: price * orderedCount(graph, node) }
}

/** What the runs of a plan cost by the prices in the settings. One unknown price makes the sum unknown, but hides no others. */
export function quoteCost(tried: Tried, offered: OfferedModels): CostQuote {
  const runs = plannedRuns(tried).map(node => quoteRun(tried.graph, node, offered))
  const costs = runs.map(({ cost }) => cost)
  const isUnknown = costs.includes(null) || (runs.length > 1 && runs.some(run => run.isPerLayer))
  const total = costs.reduce<number>((sum, cost) => sum + (cost ?? 0), 0)
  if (isUnknown) {
    const known = total > 0 ? ` · 已知部分 ${formatYuan(total)}` : ''
    return { runs, amount: `暂无法估价${known}` }
  }
  const isTiny = total > 0 && total < 0.01
  const unit = runs[0]?.isPerLayer ? perLayer : ''
  return { runs, amount: `预计 ${isTiny ? '< ¥0.01' : formatYuan(total)}${unit}` }
}
