import { forgetDrafts } from '../host/kept-drafts'
import { hasRequest } from '../model/nodes/run-state'
import type { CanvasDocument, Id } from '../model/types'
import { jsonBody, RequestError, requestJson } from './request'

const base = '/api/ai-canvases'
const addressOf = (id: Id) => `${base}/${encodeURIComponent(id)}`

/** Another window has saved this canvas. Trying again would undo its changes. */
export class StaleRevisionError extends RequestError {}

export interface CanvasList {
  canvases: CanvasDocument[]
  /** Files of further canvases, which are damaged. */
  unreadable: string[]
}

export function listCanvases(request: typeof fetch): Promise<CanvasList> {
  return requestJson(request, base, undefined, '画布读取失败')
}

export async function createCanvas(request: typeof fetch): Promise<CanvasDocument> {
  const answer = await requestJson<{ canvas: CanvasDocument }>(
    request,
    base,
    jsonBody('POST', {}),
    '无法创建画布',
  )
  return answer.canvas
}

export function readCanvas(
  request: typeof fetch,
  id: Id,
): Promise<{ canvas: CanvasDocument; editable: boolean }> {
  return requestJson(request, addressOf(id), undefined, '无法打开画布')
}

/** What to do when a canvas cannot be stored, by the status of the answer; 0 when none came. */
const unsavedBecause: Readonly<Record<number, string>> = {
  0: '软件没有响应，请确认它仍在运行',
  404: '画布已不存在，请复制需要保留的文字',
}

/** Stores a canvas whose state was changed since it was read. Answers the stored canvas. */
export async function saveCanvas(
  request: typeof fetch,
  { id, revision, title, projectId, state }: CanvasDocument,
): Promise<CanvasDocument> {
  // Without it the server merges by ids, and fields that an edit took away would come back.
  const replaceDataflow = state.dataflow ? true : undefined
  const change = { revision, state, title: title || undefined, projectId, replaceDataflow }
  const answer = await patch(request, id, change, '画布保存失败').catch(error => {
    if (error instanceof RequestError && error.status === 409) {
      const message = '画布已有新版本，请先复制需要保留的修改，再重新打开'
      throw new StaleRevisionError(message, 409, error.body)
    }
    const told = error instanceof RequestError && unsavedBecause[error.status]
    if (told) throw new RequestError(told, error.status, error.body)
    throw error
  })
  if (!answer.canvas?.state) throw new RequestError('画布保存失败', 200)
  return answer.canvas
}

/** Throws a RequestError; with status 409 its `body.canvas` is what another window stored meanwhile. */
export async function renameCanvas(
  request: typeof fetch,
  { id, revision }: CanvasDocument,
  title: string,
): Promise<CanvasDocument> {
  return (await patch(request, id, { revision, title }, '画布名称保存失败')).canvas
}

/** Whether a result was paid that neither the canvas nor the history has yet. */
export async function awaitsResults(
  request: typeof fetch,
  { id, state }: CanvasDocument,
): Promise<boolean> {
  if (state.dataflow?.nodes.some(hasRequest)) return true
  const address = `${addressOf(id)}/pending-downloads`
  const init: RequestInit = { cache: 'no-store' }
  const { urls } = await requestJson<{ urls: string[] }>(request, address, init, '画布读取失败')
  return urls.length > 0
}

/** For good, with its files. Refused while something works on the canvas. */
export async function deleteCanvas(request: typeof fetch, id: Id): Promise<void> {
  await requestJson(request, addressOf(id), { method: 'DELETE' }, '画布删除失败')
  forgetDrafts(id)
}

function patch(request: typeof fetch, id: Id, change: object, fallback: string) {
  return requestJson<{ canvas: CanvasDocument }>(
    request,
    addressOf(id),
    jsonBody('PATCH', change),
    fallback,
  )
}
