import { keepDraft } from '../host/kept-drafts'
import type { CanvasDocument, Id } from '../model/types'
import { jsonBody, RequestError, requestJson } from './request'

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

/** Makes sure that a mask edit is ordered; the server orders it once. */
export function orderMaskEdit(
  request: typeof fetch,
  canvasId: Id,
  requestId: Id,
  signal: AbortSignal,
): Promise<JobAnswer> {
  const address = addressOf(canvasId, `jobs/${requestId}/wanx`)
  return requestJson(request, address, { method: 'POST', signal }, '蒙版编辑提交失败')
}

export function askMaskEdit(
  request: typeof fetch,
  canvasId: Id,
  requestId: Id,
  signal: AbortSignal,
): Promise<JobAnswer> {
  const address = addressOf(canvasId, `jobs/${requestId}/wanx`)
  return requestJson(request, address, { signal }, '蒙版编辑查询失败')
}

type Report = { action: 'failed'; message: string } | { action: 'complete'; generationId: Id }

/** Says how the generation of a job has ended; a complete one is placed on the canvas. */
export function reportJob(
  request: typeof fetch,
  canvasId: Id,
  requestId: Id,
  report: Report,
): Promise<JobAnswer> {
  const address = addressOf(canvasId, `jobs/${requestId}`)
  const fallback = '结果尚未写入画布，可点击恢复任务重试'
  return requestJson(request, address, jsonBody('POST', report), fallback)
}

/** Puts an edited region back into its picture, in the history. */
export function composeLocalEdit(request: typeof fetch, generationId: Id): Promise<unknown> {
  const body = jsonBody('POST', { generationId, featherPercent: 5 })
  return requestJson(request, '/api/generate/local-edit/compose', body, '局部结果合成失败')
}

export function askOutpaint(
  request: typeof fetch,
  canvasId: Id,
  requestId: Id,
  signal: AbortSignal,
): Promise<{ task: OutpaintTask; canvas?: CanvasDocument }> {
  const address = `${addressOf(canvasId, 'outpaint')}?requestId=${encodeURIComponent(requestId)}`
  return requestJson(request, address, { signal }, '扩图任务查询失败')
}

/** The browser's own note of an out-painting under way, for when it is placed or gone. */
export const forgetOutpaint = (canvasId: Id) => keepDraft(`ai-outpaint:${canvasId}`, '')
