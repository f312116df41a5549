import type { OutpaintDescriptor } from '../../api/generations'
import type { EditTask, ExpandTask } from '../../model/edits/tasks'
import { hasSameShape } from '../../model/geometry/box'
import type { EditedPicture } from '../../model/graph/edit-results'
import { defaultFeather } from '../../model/nodes/local-edit'
import type { Id } from '../../model/types'
import { copyResults, offPlace } from '../collect-results'
import { keepUnselected } from '../keep-unselected'
import { type PaidOrder, RequestOver } from '../paid-order'
import { waitForGeneration } from '../wait-for-generation'
import { type EditTools, editForm } from './forms'

const missing: Readonly<Record<EditTask['mode'], string>> = {
  annotate: '未收到局部编辑结果',
  erase: '未收到局部编辑结果',
  layers: '未收到图像编辑结果',
  'remove-bg': '未收到图像编辑结果',
  expand: '没有收到扩图结果',
}

/** Orders what a task asks for, which must be stored by now, and waits for it. Gives the generation's id. */
export async function orderEdit(tools: EditTools, task: EditTask, order: PaidOrder): Promise<Id> {
  const build = () => editForm(tools, task, order.signal)
  const answer = await waitForGeneration(tools.request, order, build)
  const { generation, deliveredCount, errors = [], error } = answer
  // A generation that was in the history before comes without the count.
  const hasResult = deliveredCount !== 0 && generation?.status !== 'failed'
  if (generation?.id && hasResult) return generation.id
  const reason = generation?.errorMessage || errors[0] || error || missing[task.mode]
  throw generation?.status === 'failed' ? new RequestOver(reason) : new Error(reason)
}

const frameOf = ({
  assetId,
  layout,
  featherPercent = defaultFeather,
}: ExpandTask): OutpaintDescriptor => ({
  sourceAssetId: assetId,
  ...layout.margins,
  mode: 'adopt',
  featherPercent,
})

/** Brings the results of a task into its canvas, an erased picture with all that was not selected as it was. */
export async function takeEdited(
  tools: EditTools,
  task: EditTask,
  generationId: Id,
  signal: AbortSignal,
): Promise<EditedPicture[]> {
  const { request } = tools
  const outpaint = task.mode === 'expand' ? frameOf(task) : undefined
  const { assets, isRaw, ...whole } = await copyResults(
    request,
    task.canvasId,
    generationId,
    outpaint,
    signal,
  )
  if (assets.length === 0) throw new Error(emptyResults(task))
  if (task.mode === 'erase') {
    const { canvasId, assetId, maskAssetId, part, featherPercent } = task
    const size = sizeOf(task)
    const painted = await tools.pixels.measure(tools.assetUrl(assets[0].id))
    if (painted && !hasSameShape(painted, part ?? size)) {
      return [{ assetId: assets[0].id, ...painted, fault: offPlace }]
    }
    const selected = { assetId, maskAssetId, size, part, featherPercent }
    const pixels = { request, assetUrl: tools.assetUrl, workOnPicture: tools.pixels.workOnPicture }
    return [
      { assetId: await keepUnselected(pixels, canvasId, selected, assets[0].id, signal), ...size },
    ]
  }
  return Promise.all(
    assets.map(async ({ id, width = whole.width, height = whole.height }) => {
      const known =
        width && height ? { width, height } : await tools.pixels.measure(tools.assetUrl(id))
      return { assetId: id, ...(known ?? sizeOf(task)), ...(isRaw && { fault: offFrame }) }
    }),
  )
}

const offFrame = '模型返回的画幅与扩展范围不一致，已保留它的结果；原图部分可能有变化。'

function emptyResults({ mode }: EditTask): string {
  if (mode === 'layers') return '没有收到拆分图层'
  return mode === 'remove-bg' ? '没有收到去背景结果' : '编辑结果尚未保存，请查询原任务'
}

const sizeOf = (task: EditTask) =>
  task.mode === 'expand'
    ? { width: task.targetWidth ?? 1, height: task.targetHeight ?? 1 }
    : { width: task.width, height: task.height }
