import { requestJson } from './request'

/** The program that works on sound and film; it is downloaded on first use. */
export interface MediaToolsStatus {
  ready: boolean
  status: 'missing' | 'downloading' | 'verifying' | 'ready' | 'error'
  /** From 0 to 1. */
  progress?: number
  error?: string | null
}

const path = '/api/desktop/media'

export function readMediaTools(
  request: typeof fetch,
  signal?: AbortSignal,
): Promise<MediaToolsStatus> {
  return requestJson(request, path, { cache: 'no-store', signal }, '无法读取媒体工具进度')
}

/** Starts the download, or tries again. */
export function downloadMediaTools(request: typeof fetch): Promise<MediaToolsStatus> {
  return requestJson(request, path, { method: 'POST' }, '媒体工具下载失败')
}
