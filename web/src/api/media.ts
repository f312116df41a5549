import type { Box, Id } from '../model/types'
import { jsonBody, type RequestError, requestLongJson } from './request'

function act<T>(
  request: typeof fetch,
  canvasId: Id,
  action: Record<string, unknown>,
  {
    signal,
    failure,
    isEndedByAbort,
  }: { signal?: AbortSignal; failure?: string; isEndedByAbort?: boolean } = {},
): Promise<T> {
  const path = `/api/ai-canvases/${encodeURIComponent(canvasId)}/media`
  return requestLongJson(
    request,
    path,
    { ...jsonBody('POST', action), signal },
    failure,
    isEndedByAbort,
  )
}

/** What a refusal to speak or to write down says of the order; nothing when the same one may be sent again. */
export function orderStateOf({
  status,
  body,
}: RequestError): 'over' | 'unknown' | 'running' | undefined {
  if (body.code === 'UPSTREAM_REJECTED') return 'over'
  if (body.code === 'UPSTREAM_UNCERTAIN') return 'unknown'
  return status === 409 ? 'running' : undefined
}

/**
 * Speaks the text of a node and stores the sound with the canvas. The same request id gives the same sound again,
 * without a second order. With `isOrdered` nothing is ever ordered: what the program doesn't know was never sent.
 */
export async function speak(
  request: typeof fetch,
  canvasId: Id,
  order: { nodeId: Id; requestId: Id; isOrdered: boolean },
  signal?: AbortSignal,
): Promise<Id> {
  const action = { action: 'speech', ...order }
  const { asset } = await act<{ asset: { id: Id } }>(request, canvasId, action, { signal })
  return asset.id
}

/** A sound to write down; with the node and the revision of its edit, what that edit leaves of it. */
export interface Recording {
  assetId: Id
  nodeId?: Id
  audioRevision?: string
}

/** Writes down what is said; empty when nobody speaks. The same request id gives the same text again, without a second order. */
export async function transcribe(
  request: typeof fetch,
  canvasId: Id,
  requestId: Id,
  recording: Recording,
  signal?: AbortSignal,
): Promise<string> {
  const action = { action: 'transcribe', requestId, ...recording }
  const options = { signal, failure: '转写失败' }
  const { text } = await act<{ text: string }>(request, canvasId, action, options)
  return text
}

/** Cuts a clip out of a film and stores it with the canvas, which can take an hour. Times in seconds. */
export async function trimClip(
  request: typeof fetch,
  canvasId: Id,
  clip: { assetId: Id; start: number; end: number },
  signal: AbortSignal,
): Promise<Id> {
  const action = { action: 'trim', ...clip }
  const { asset } = await act<{ asset: { id: Id } }>(request, canvasId, action, {
    signal,
    failure: '截取失败',
    isEndedByAbort: true,
  })
  return asset.id
}

/**
 * What an HDR film shows at a time, with the colours of pictures, stored with the canvas. Null for all other films:
 * the browser reads their frames itself.
 */
export async function takeHdrFrame(
  request: typeof fetch,
  canvasId: Id,
  frame: { assetId: Id; time: number },
): Promise<Id | null> {
  const action = { action: 'frame', ...frame }
  const { asset } = await act<{ asset: { id: Id } | null }>(request, canvasId, action, {
    failure: '提取失败',
  })
  return asset?.id ?? null
}

/** Selects what looks like one pixel of a picture and lies around it; gives the mask. */
export async function selectAlike(
  request: typeof fetch,
  canvasId: Id,
  pixel: { assetId: Id; x: number; y: number },
): Promise<Id> {
  const action = { action: 'wand', ...pixel }
  const { asset } = await act<{ asset: { id: Id } }>(request, canvasId, action, {
    failure: '识别失败',
  })
  return asset.id
}

/** Cuts a rectangle, in fractions of the picture's sides, out of a picture and stores it with the canvas. */
export async function cropPicture(
  request: typeof fetch,
  canvasId: Id,
  { assetId, rect }: { assetId: Id; rect: Box },
  signal?: AbortSignal,
): Promise<{ assetId: Id; width: number; height: number }> {
  const action = { action: 'crop', assetId, rect }
  const { asset, width, height } = await act<{ asset: { id: Id }; width: number; height: number }>(
    request,
    canvasId,
    action,
    { signal, failure: '裁剪失败' },
  )
  return { assetId: asset.id, width, height }
}
