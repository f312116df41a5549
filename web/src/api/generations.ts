import type { Margins } from '../model/edits/expand-layout'
import type { Id } from '../model/types'
import { jsonBody, requestJson, requestLongJson } from './request'

/** How a request for pictures or videos stands. */
export interface GenerationAnswer {
  state?: 'pending' | 'completed'
  /** Present as soon as there are results, or it is certain that there will be none. */
  generation?: {
    id: Id
    status?: string
    /** Why pictures are missing, a line for each. */
    errorMessage?: string | null
    /** How many were ordered. */
    quantity?: number
    modelId?: string
    modelName?: string | null
    /** Why the main connection did not take the order, where a backup has. */
    mainRefusal?: string
    /** Of an edited region: `saved` once it is back in its picture. */
    localEdit?: { state?: string } | null
  } | null
  errors?: string[]
  error?: string
  deliveredCount?: number
  pendingDownloadCount?: number
  /** The provider may or may not be at work; nobody can tell. */
  outcomeUnknown?: boolean
  /** Then: the number of its task is kept, and can be asked for. */
  hasTask?: boolean
  /** Then: what the provider itself said. */
  serviceWords?: string
}

export interface GenerationProgress {
  phase: 'generating' | 'downloading' | 'saving' | 'completed' | 'download-pending' | 'unknown'
  receivedBytes?: number
  totalBytes?: number | null
  bytesPerSecond?: number
  message?: string
}

/** Nobody knows whether the order has arrived, so it must not be placed again. */
const noAnswer = '连接已中断，请稍后查询已提交的任务'

/**
 * Orders a generation. It costs money: the request id in the form must be saved before. `keep` gets what lasts until the
 * program has all of the order; who leaves the page sooner breaks it off.
 */
export function postGeneration(
  request: typeof fetch,
  form: FormData,
  signal?: AbortSignal,
  keep = <T>(arriving: Promise<T>) => arriving,
): Promise<GenerationAnswer> {
  const send: typeof fetch = (address, init) => {
    const sent = request(address, init)
    return init?.method === 'POST' ? keep(sent) : sent
  }
  const order = { method: 'POST', body: form, signal, headers: { prefer: 'wait=0' } }
  return requestLongJson(send, '/api/generate', order, noAnswer)
}

/** Keeps the program from ordering the results of a request that are still to be ordered. */
export function stopGeneration(request: typeof fetch, requestId: Id): void {
  const query = new URLSearchParams({ clientRequestId: requestId })
  request(`/api/generate?${query}`, { method: 'DELETE' }).catch(() => {})
}

/** Asks how an ordered generation stands. Never orders anything; 404 when there is none. */
export function recoverGeneration(
  request: typeof fetch,
  requestId: Id,
  signal?: AbortSignal,
): Promise<GenerationAnswer> {
  const body = jsonBody('POST', { clientRequestId: requestId })
  return requestLongJson(request, '/api/generate/recover', { ...body, signal }, noAnswer)
}

export function readProgress(
  request: typeof fetch,
  requestId: Id,
  signal?: AbortSignal,
): Promise<GenerationProgress> {
  const query = new URLSearchParams({ clientRequestId: requestId })
  return requestJson(request, `/api/generate/progress?${query}`, { cache: 'no-store', signal })
}

/** How a picture was enlarged, so that the server can put the source back into its place. */
export interface OutpaintDescriptor extends Margins {
  sourceAssetId: Id
  /** `adopt` joins the source softly, `adopt-raw` takes the model's picture as it is. */
  mode?: 'adopt' | 'adopt-raw'
  featherPercent?: number
}

export interface TakenResults {
  assets: { id: Id; width?: number; height?: number }[]
  /** Of an enlarged picture. */
  width?: number
  height?: number
}

const resultsPath = (canvasId: Id) =>
  `/api/ai-canvases/${encodeURIComponent(canvasId)}/dataflow-results`

/** Copies the results of a finished generation into a canvas. */
export function takeResults(
  request: typeof fetch,
  canvasId: Id,
  generationId: Id,
  outpaint?: OutpaintDescriptor,
  signal?: AbortSignal,
): Promise<TakenResults> {
  const body = jsonBody('POST', { generationId, outpaint })
  return requestLongJson(request, resultsPath(canvasId), { ...body, signal })
}
