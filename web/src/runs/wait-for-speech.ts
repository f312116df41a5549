import { isOrderOver, speak } from '../api/media'
import { RequestError } from '../api/request'
import { rest } from '../api/rest'
import type { Id } from '../model/types'
import { noticeEnd } from './wait-for-generation'

/** The program gives up a call to a service after ten minutes. */
const longestCall = 600_000

/**
 * Asks for the outcome of an order. `sentAt` tells when the same order went out before without an answer: while it
 * may still be under way, the server is asked again.
 */
export async function askUntilHeard<T>(
  ask: () => Promise<T>,
  sentAt = Number.NEGATIVE_INFINITY,
  signal?: AbortSignal,
): Promise<T> {
  const isUnderWay = (error: unknown) =>
    error instanceof RequestError && error.status === 409 && Date.now() < sentAt + longestCall
  for (;;) {
    try {
      return await ask()
    } catch (error) {
      if (!isUnderWay(error)) throw error
    }
    await rest(3500, signal)
    signal?.throwIfAborted()
  }
}

/** Orders speech, or asks for that of an order whose answer was never heard. */
export function waitForSpeech(
  request: typeof fetch,
  canvasId: Id,
  order: { nodeId: Id; requestId: Id; modelId: Id },
  signal: AbortSignal,
  sentAt?: number,
): Promise<Id> {
  const ask = () => speak(request, canvasId, order, signal)
  return noticeEnd(askUntilHeard(ask, sentAt, signal), isOrderOver)
}
