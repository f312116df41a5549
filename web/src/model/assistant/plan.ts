import { indexOf } from '../flow/graph-index'
import { nodeModel } from '../models/choices'
import { mediaOfKind } from '../models/series'
import { nodeResolution } from '../models/traits'
import { isImageKind, newNode } from '../nodes/kinds'
import { dataNumber, dataText } from '../nodes/node-data'
import { cutText } from '../text'
import type { AssistantPlan, Dataflow, DataflowNode, NodeKind } from '../types'
import { chooseOffered, type OfferedModels } from './offered-models'
import type { WorkflowNode, WorkflowReply } from './reply'

export type PlanStep = AssistantPlan['steps'][number]

const longestLabel = 160

const counted = (count: number, text: (count: number) => string) => (count > 0 ? [text(count)] : [])

function preparations(reply: WorkflowReply): string[] {
  const { nodes, links, deleteNodes, deleteLinks, notes, groups, wireStyle } = reply
  const split = (entries: { action: string }[]) => {
    const removed = entries.filter(({ action }) => action === 'delete').length
    return [entries.length - removed, removed]
  }
  const [writtenNotes, removedNotes] = split(notes)
  const [changedGroups, removedGroups] = split(groups)
  return [
    ...counted(nodes.length, n => `设置 ${n} 个节点`),
    ...counted(links.length, n => `连接 ${n} 条线`),
    ...counted(deleteNodes.length, n => `删除 ${n} 个节点`),
    ...counted(deleteLinks.length, n => `移除 ${n} 条连线`),
    ...counted(writtenNotes, () => '更新备注'),
    ...counted(changedGroups, () => '更新分组'),
    ...counted(removedNotes, n => `删除 ${n} 条备注`),
    ...counted(removedGroups, n => `删除 ${n} 个分组`),
    ...(wireStyle ? ['调整连线样式'] : []),
  ]
}

/** What a node of the run list will be: as the reply has it, else as it stands on the canvas. */
interface PlannedRun {
  kind?: NodeKind
  entry?: WorkflowNode
  node?: DataflowNode
}

function plannedRuns(reply: WorkflowReply, graph: Dataflow): PlannedRun[] {
  return reply.run.map(id => {
    const entry = reply.nodes.find(item => item.id === id)
    const node = indexOf(graph).nodes.get(id)
    return { entry, node, kind: entry?.kind ?? node?.kind }
  })
}

const quantityOf = ({ entry, node }: PlannedRun): number =>
  entry?.quantity ?? (node && dataNumber(node, 'quantity')) ?? 1

/** One line for what is made, and below it the request. */
function runLabel(run: PlannedRun, number: number): string {
  const { entry, node, kind = '' } = run
  const title = (entry?.title ?? node?.title ?? '').trim()
  const prompt = (entry?.prompt ?? node?.prompt ?? '').trim()
  const aspect = entry?.aspectRatio ?? (node && dataText(node, 'aspectRatio'))
  const parts = [
    cutText(title, 36) || `任务 ${number}`,
    isImageKind(kind) && `${quantityOf(run)} 张`,
    aspect !== 'auto' && aspect,
    entry?.resolution ?? (node && dataText(node, 'resolution')),
  ]
  const request = cutText(prompt, 72) === prompt ? prompt : `${cutText(prompt, 71)}…`
  const lines = [parts.filter(Boolean).join(' · '), prompt === title ? '' : request]
  return cutText(`生成 · ${lines.filter(Boolean).join('\n')}`, longestLabel)
}

export const runStepId = (index: number): string => `run-${index + 1}`
/** Whether a step orders something that costs money. */
export const isRunStep = (id: string): boolean => id.startsWith('run-')

/** What a reply does on the canvas, step by step; empty when it only talks. */
export function planSteps(reply: WorkflowReply, graph: Dataflow): PlanStep[] {
  const { crops, comparisons } = reply
  const prepared = preparations(reply)
  const step = (id: string, label: string): PlanStep => ({ id, label, status: 'waiting' })
  return [
    ...(crops.length > 0 ? [step('crop', `裁切 ${crops.length} 份素材`)] : []),
    ...(prepared.length > 0 ? [step('prepare', prepared.join('，'))] : []),
    ...plannedRuns(reply, graph).map((run, n) => step(runStepId(n), runLabel(run, n + 1))),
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
  /** In yuan; null when nobody knows. */
  tasks: { label: string; cost: number | null }[]
  amount: string
}

function quoteRun(run: PlannedRun, offered: OfferedModels): CostQuote['tasks'][number] {
  const { entry, node, kind } = run
  const media = kind && mediaOfKind(kind)
  if (!media) return { label: '语音合成', cost: null }
  const model = entry
    ? chooseOffered(offered, kind, entry.modelId ?? node?.modelId, node)?.model
    : node && nodeModel(node, offered.models, offered.modelDefaults[media]).model
  const present = node ?? newNode(kind, '', { x: 0, y: 0 })
  const resolution = entry?.resolution || (model ? nodeResolution(present, model) : '')
  const quantity = quantityOf(run)
  const price = model?.imagePricesYuan?.[resolution]
  const isPriced =
    media === 'image' &&
    typeof price === 'number' &&
    Number.isFinite(price) &&
    price >= 0 &&
    Number.isInteger(quantity) &&
    quantity > 0
  const name = model?.label ?? (media === 'image' ? '图像生成' : '视频生成')
  const parts = [name, resolution, media === 'image' && `${quantity} 张`]
  return { label: parts.filter(Boolean).join(' · '), cost: isPriced ? price * quantity : null }
}

/** What the runs of a reply cost by the prices in the settings. One unknown price makes the sum unknown. */
export function quoteCost(
  reply: WorkflowReply,
  graph: Dataflow,
  offered: OfferedModels,
): CostQuote {
  const tasks = plannedRuns(reply, graph).map(run => quoteRun(run, offered))
  const total = tasks.reduce<number | null>(
    (sum, { cost }) => (sum === null || cost === null ? null : sum + cost),
    0,
  )
  if (total === null) return { tasks, amount: '暂无法估价' }
  const isTiny = total > 0 && total < 0.01
  return { tasks, amount: isTiny ? '预计 < ¥0.01' : `预计 ¥${total.toFixed(2)}` }
}
