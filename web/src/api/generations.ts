import type { Id } from '../model/types'
import { jsonBody, requestJson } from './request'

/** How a request for pictures or videos stands. */
export interface GenerationAnswer {
  state?: 'pending' | 'completed'
  /** Present as soon as there are results, or it is certain that there will be none. */
  generation?: {
    id: Id
    status?: string
    errorMessage?: string | null
    modelId?: string
    modelName?: string | null
  } | null
  errors?: string[]
  error?: string
  message?: string
  deliveredCount?: number
  pendingDownloadCount?: number
  /** The provider may or may not be at work; nobody can tell. */
  outcomeUnknown?: boolean
}

export interface GenerationProgress {
  phase: 'generating' | 'downloading' | 'saving' | 'completed' | 'download-pending' | 'unknown'
  receivedBytes?: number
  totalBytes?: number | null
  bytesPerSecond?: number
  message?: string
}

/** Orders a generation. It costs money: the request id in the form must be saved before. */
export function postGeneration(
  request: typeof fetch,
  form: FormData,
  signal?: AbortSignal,
): Promise<GenerationAnswer> {
  return requestJson(request, '/api/generate', { method: 'POST', body: form, signal })
}

/** Asks how an ordered generation stands. Never orders anything; 404 when there is none. */
export function recoverGeneration(
  request: typeof fetch,
  requestId: Id,
  signal?: AbortSignal,
): Promise<GenerationAnswer> {
  const body = jsonBody('POST', { clientRequestId: requestId })
  return requestJson(request, '/api/generate/recover', { ...body, signal })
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
export interface OutpaintDescriptor {
  sourceAssetId: Id
  left: number
  right: number
  top: number
  bottom: number
}

/** Copies the results of a finished generation into a canvas; gives the ids of the new files. */
export async function takeResults(
  request: typeof fetch,
  canvasId: Id,
  generationId: Id,
  outpaint?: OutpaintDescriptor,
  signal?: AbortSignal,
): Promise<Id[]> {
  const { assets } = await requestJson<{ assets: { id: Id }[] }>(
    request,
    `/api/ai-canvases/${encodeURIComponent(canvasId)}/dataflow-results`,
    { ...jsonBody('POST', { generationId, outpaint }), signal },
  )
  return assets.map(({ id }) => id)
}
