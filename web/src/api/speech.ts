import type { Id } from '../model/types'
import { jsonBody, requestJson } from './request'

/**
 * Speaks the text of a node and stores the sound with the canvas. The same request id gives the same sound again,
 * without a second order.
 */
export async function speak(
  request: typeof fetch,
  canvasId: Id,
  order: { nodeId: Id; requestId: Id; modelId: Id },
  signal?: AbortSignal,
): Promise<Id> {
  const { asset } = await requestJson<{ asset: { id: Id } }>(
    request,
    `/api/ai-canvases/${encodeURIComponent(canvasId)}/media`,
    { ...jsonBody('POST', { action: 'speech', ...order }), signal },
  )
  return asset.id
}
