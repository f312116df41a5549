import type { CanvasDocument, Id } from '../model/types'
import { jsonBody, RequestError, requestJson } from './request'

export interface HistoryFile {
  id: Id
  kind: string
  mimeType: string
  sortOrder: number
  createdAt?: string
  width?: number
  height?: number
}

/** A canvas, or a generation that no canvas uses. */
export interface HistoryEntry {
  id: Id
  status: 'success' | 'partial' | 'failed'
  modelId: string
  modelName?: string | null
  prompt?: string | null
  errorMessage?: string | null
  /** Why the main connection did not take the order, where a backup has. */
  mainRefusal?: string
  completedAt?: string | null
  submittedAt?: string | null
  assets: HistoryFile[]
  aiCanvas?: CanvasDocument
}

export const historyPageSize = 24

const pathOf = (id: Id) => `/api/history/${encodeURIComponent(id)}`

/** One page of works, newest first. */
export function listHistory(
  request: typeof fetch,
  offset: number,
  signal: AbortSignal,
  limit = historyPageSize,
): Promise<HistoryEntry[]> {
  const address = `/api/history?limit=${limit}&offset=${offset}`
  return requestJson(request, address, { signal }, '历史记录读取失败')
}

/** Also answers works that the list leaves to their canvases. */
export function readHistoryEntry(request: typeof fetch, id: Id): Promise<HistoryEntry> {
  return requestJson(request, pathOf(id), { cache: 'no-store' }, '历史记录读取失败')
}

/** For good, with its files. Refused while a canvas uses the work. */
export function deleteHistoryEntry(request: typeof fetch, id: Id): Promise<unknown> {
  return requestJson(request, pathOf(id), { method: 'DELETE' }, '删除失败，请重试')
}

/** The address of a result; with `width` a thumbnail of that width, with `download` for saving it. */
export function historyFileUrl(
  id: Id,
  { width, download }: { width?: number; download?: boolean } = {},
): string {
  const query = width ? `?thumb=1&w=${width}` : download ? '?download=1' : ''
  return `/api/assets/${encodeURIComponent(id)}${query}`
}

/** Where the results lie that could not be fetched yet. */
export async function readPendingDownloads(
  request: typeof fetch,
  generationId: Id,
): Promise<string[]> {
  const address = `${pathOf(generationId)}/pending-downloads`
  const answer = await requestJson<{ urls?: string[] }>(request, address, { cache: 'no-store' })
  return answer.urls ?? []
}

/** Fetches one of these results again, without a new order; the server keeps it in the history. */
export async function fetchPendingDownload(
  request: typeof fetch,
  generationId: Id,
  index: number,
): Promise<Blob> {
  const fallback = '下载失败，请稍后重试。'
  const address = `${pathOf(generationId)}/pending-downloads`
  const answer = await request(address, jsonBody('POST', { index })).catch(() => undefined)
  if (answer?.ok) return answer.blob()
  const body = await answer?.json().catch(() => undefined)
  throw new RequestError(body?.error || fallback, answer?.status ?? 0)
}
