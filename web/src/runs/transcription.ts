import { isOrderOver, type Recording, transcribe } from '../api/media'
import { RequestError } from '../api/request'
import { newId } from '../model/new-id'
import type { Id } from '../model/types'
import { askUntilHeard } from './wait-for-speech'

interface Order {
  requestId: Id
  /** When it went out, if no answer came. */
  sentAt?: number
}

/** Orders that have brought no text yet, by what they write down. */
const open = new Map<string, Order>()

/**
 * Writes down what is said in a recording. It costs money: after a broken connection the next try asks for the same
 * order.
 */
export async function writeDown(
  request: typeof fetch,
  canvasId: Id,
  recording: Recording,
): Promise<string> {
  const key = JSON.stringify([canvasId, recording])
  const before = open.get(key)
  const requestId = before?.requestId ?? newId()
  open.set(key, { requestId, sentAt: before?.sentAt ?? Date.now() })
  try {
    const ask = () => transcribe(request, canvasId, requestId, recording)
    const text = await askUntilHeard(ask, before?.sentAt)
    open.delete(key)
    return text
  } catch (error) {
    if (error instanceof RequestError && isOrderOver(error)) open.delete(key)
    else if (error instanceof RequestError && error.status > 0) open.set(key, { requestId })
    throw error
  }
}
