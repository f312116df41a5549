import { isOrderOver, speak } from '../api/media'
import { RequestError } from '../api/request'
import type { Id } from '../model/types'
import { rest } from './rest'
import { noticeEnd } from './wait-for-generation'

/** The program gives up a call to a service after ten minutes. */
const longestCall = 600_000

/**
 * Orders speech. With `sentAt` the same order went out then and its answer was never heard: while it may still be
 * under way, the server is asked again.
 */
export function waitForSpeech(
  request: typeof fetch,
  canvasId: Id,
  order: { nodeId: Id; requestId: Id; modelId: Id },
  signal: AbortSignal,
  sentAt = Number.NEGATIVE_INFINITY,
): Promise<Id> {
  const isUnderWay = (error: unknown) =>
    error instanceof RequestError && error.status === 409 && Date.now() < sentAt + longestCall

  const ask = async (): Promise<Id> => {
    for (;;) {
      try {
        return await speak(request, canvasId, order, signal)
      } catch (error) {
        if (!isUnderWay(error)) throw error
      }
      await rest(3500, signal)
      signal.throwIfAborted()
    }
  }
  return noticeEnd(ask(), isOrderOver)
}
