import { isOrderOver, type Recording, transcribe } from '../api/media'
import { RequestError } from '../api/request'
import { newId } from '../model/new-id'
import type { Id } from '../model/types'

/** Orders whose outcome nobody has heard of, by what they write down. */
const open = new Map<string, Id>()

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
  const requestId = open.get(key) ?? newId()
  open.set(key, requestId)
  try {
    const text = await transcribe(request, canvasId, requestId, recording)
    open.delete(key)
    return text
  } catch (error) {
    if (error instanceof RequestError && isOrderOver(error)) open.delete(key)
    throw error
  }
}
