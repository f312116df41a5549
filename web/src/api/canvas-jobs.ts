import { keepDraft } from '../host/kept-drafts'
import type { Margins } from '../model/edits/expand-layout'
import type { Box, CanvasDocument, Id } from '../model/types'
import { jsonBody, RequestError, requestJson, requestLongJson } from './request'

/** An edit that was reserved on a canvas before it was ordered. */
export interface CanvasJob {
  requestId: Id
  status?: string
  message?: string
  /** `wanx` edits through a mask; the server orders those itself. */
  provider?: string
  providerTaskId?: string
  submissionStartedAt?: string
  localSelection?: boolean
  precisionEdit?: boolean
}

export interface OutpaintTask {
  requestId: Id
  status?: string
  message?: string
  warning?: string
  resultAssetId?: Id
  width?: number
  height?: number
}

/** With the canvas as soon as the result lies on it. */
export interface JobAnswer {
  job: CanvasJob
  canvas?: CanvasDocument
}

const addressOf = (canvasId: Id, part: string) =>
  `/api/ai-canvases/${encodeURIComponent(canvasId)}/${part}`

/** The work that is not on the canvas yet. A list that cannot be read counts as empty. */
export async function readUnplaced(
  request: typeof fetch,
  canvasId: Id,
): Promise<{ jobs: CanvasJob[]; tasks: OutpaintTask[] }> {
  const read = <T>(part: string) =>
    requestJson<Partial<T>>(request, addressOf(canvasId, part)).catch(error => {
      if (error instanceof RequestError && error.status > 0) return {} as Partial<T>
      throw error
    })
  const [{ jobs = [] }, { tasks = [] }] = await Promise.all([
    read<{ jobs: CanvasJob[] }>('jobs'),
    read<{ tasks: OutpaintTask[] }>('outpaint'),
  ])
  return { jobs, tasks }
}

/** An edit of a layer of the older board, as it is stored before anything is ordered. */
export interface JobOrder {
  requestId: Id
  revision: number
  sourceItemId: Id
  sourceAssetId: Id
  operation: string
  instruction: string
  modelId: Id
  localSelection: boolean
  fuseMaterial: boolean
  precisionEdit?: boolean
  precisionPrompt?: string
  editSelection?: Box
  materialItemId?: Id
  referenceAssetIds?: Id[]
  tool: 'precision' | 'expand' | 'enhance'
  outpaint?: Margins
  provider?: 'wanx'
}

export async function reserveJob(
  request: typeof fetch,
  canvasId: Id,
  order: JobOrder,
): Promise<CanvasJob> {
  const body = jsonBody('POST', order)
  const answer = await requestJson<{ job: CanvasJob }>(
    request,
    addressOf(canvasId, 'jobs'),
    body,
    '任务记录保存失败',
  )
  return answer.job
}

/** Orders an out-painting from the provider that has a service for it. Sent again it orders nothing new. */
export async function orderOutpaint(
  request: typeof fetch,
  canvasId: Id,
  order: { requestId: Id; sourceItemId: Id; offsets: Margins; modelId: Id },
): Promise<void> {
  // The page may be closed before the answer comes.
  keepDraft(outpaintKey(canvasId), JSON.stringify(order))
  const body = jsonBody('POST', order)
  try {
    await requestLongJson(request, addressOf(canvasId, 'outpaint'), body, '扩图提交失败')
  } catch (error) {
    const isRefused = error instanceof RequestError && error.status > 0 && !error.body.retryUnsafe
    if (isRefused) forgetOutpaint(canvasId)
    throw error
  }
}

/** Asks how a mask edit stands. With `POST` the server also makes sure that it is ordered, once. */
export function askMaskEdit(
  request: typeof fetch,
  canvasId: Id,
  requestId: Id,
  method: 'GET' | 'POST',
  signal: AbortSignal,
): Promise<JobAnswer> {
  const address = addressOf(canvasId, `jobs/${requestId}/wanx`)
  const fallback = method === 'POST' ? '蒙版编辑提交失败' : '蒙版编辑查询失败'
  return requestLongJson(request, address, { method, signal }, fallback)
}

type Report =
  | { action: 'running' }
  | { action: 'failed'; message: string }
  | { action: 'complete'; generationId: Id }

/** Says how the generation of a job has ended; a complete one is placed on the canvas. */
export function reportJob(
  request: typeof fetch,
  canvasId: Id,
  requestId: Id,
  report: Report,
): Promise<JobAnswer> {
  const address = addressOf(canvasId, `jobs/${requestId}`)
  const fallback = '结果尚未写入画布，可点击恢复任务重试'
  return requestLongJson(request, address, jsonBody('POST', report), fallback)
}

/** Puts an edited region back into its picture, in the history. */
export function composeLocalEdit(request: typeof fetch, generationId: Id): Promise<unknown> {
  const body = jsonBody('POST', { generationId, featherPercent: 5 })
  return requestLongJson(request, '/api/generate/local-edit/compose', body, '局部结果合成失败')
}

export function askOutpaint(
  request: typeof fetch,
  canvasId: Id,
  requestId: Id,
  signal: AbortSignal,
): Promise<{ task: OutpaintTask; canvas?: CanvasDocument }> {
  const address = `${addressOf(canvasId, 'outpaint')}?requestId=${encodeURIComponent(requestId)}`
  return requestLongJson(request, address, { signal }, '扩图任务查询失败')
}

/** The browser's own note of an out-painting under way, for when it is placed or gone. */
export const forgetOutpaint = (canvasId: Id) => keepDraft(outpaintKey(canvasId), '')

const outpaintKey = (canvasId: Id) => `ai-outpaint:${canvasId}`
