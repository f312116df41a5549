import { orderStateOf } from '../api/media'
import { RequestError } from '../api/request'
import { rest } from '../api/rest'
import { OutcomeUnknown, type PaidOrder, RequestOver } from './paid-order'
import { lostOrder } from './wait-for-generation'

/**
 * Orders speech or a transcript, or asks for the one that was ordered under the same request: `ask` does both. Asks until
 * nobody works for it any more.
 */
export async function waitForSpeech<T>(order: PaidOrder, ask: () => Promise<T>): Promise<T> {
  const { signal } = order
  signal.throwIfAborted()
  order.isSent = true
  for (;;) {
    try {
      return await ask()
    } catch (error) {
      const state = error instanceof RequestError ? orderStateOf(error) : undefined
      if (state === 'over') throw new RequestOver((error as RequestError).message)
      if (state === 'unknown') throw new OutcomeUnknown(lostOrder + (error as RequestError).message)
      if (state !== 'running') throw error
    }
    await rest(3500, signal)
    signal.throwIfAborted()
  }
}
