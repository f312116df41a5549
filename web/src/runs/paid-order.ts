import { messageOf, RequestError } from '../api/request'
import type { OrderEnd } from '../model/graph/runs'
import type { Id } from '../model/types'
import type { RunningWork, Waiting } from './running-work'

/**
 * The request has ended without a result, and nobody works on it any more: a new one pays for nothing twice.
 * After every other error the old request must be asked for again.
 */
export class RequestOver extends Error {}

/**
 * The question for the request was answered, but neither with results nor with work that goes on: asking again may never
 * tell more. It may have been paid.
 */
export class OutcomeUnknown extends Error {}

/** The answer of a call, with the refusals that `isOver` names as a `RequestOver`. */
export async function noticeEnd<T>(
  call: Promise<T>,
  isOver: (refusal: RequestError) => boolean | Promise<boolean>,
): Promise<T> {
  try {
    return await call
  } catch (error) {
    if (error instanceof RequestError && (await isOver(error)))
      throw new RequestOver(error.message, { cause: error })
    throw error
  }
}

/** What a node has ordered for money, while this window waits for it. */
export interface PaidOrder extends Pick<Waiting, 'signal' | 'tell' | 'keep'> {
  /** Empty until it is stored in the canvas; nothing is sent before. */
  requestId: Id
  /** Somebody may be at work for it: it is only asked for, never placed again. */
  isSent: boolean
  /** It was sent before. Nobody here has seen when its results were ready. */
  readonly isResumed: boolean
}

/** An order from before comes with its request, and is sent already. */
interface Options extends Partial<Pick<PaidOrder, 'requestId' | 'isSent'>> {
  /** Ends the waiting from outside. */
  signal?: AbortSignal
  /** What to say of a failure that has no words of its own. */
  failure: string
  /** Stores the order, waits for its results and brings them in. */
  carryOut(order: PaidOrder): Promise<void>
  /** Notes in the canvas how the order stands. Not called when the canvas is left: whoever opens it next waits on. */
  noteEnd(end: OrderEnd): void
}

/**
 * The life of every paid order, a new one or one from before. Gives null when its results have come, else how it stands.
 * Undefined, and nothing is begun, while the node has other work.
 */
export function startOrder(
  work: RunningWork,
  nodeId: Id,
  { requestId = '', isSent = false, signal, failure, carryOut, noteEnd }: Options,
): Promise<OrderEnd | null> | undefined {
  let order: PaidOrder
  const endOf = (status: OrderEnd['status'], error?: unknown): OrderEnd => ({
    requestId: order.requestId,
    status,
    error: status === 'error' ? messageOf(error, failure) : '',
    isOver: !order.isSent || error instanceof RequestOver,
    isUnknown: order.isSent && error instanceof OutcomeUnknown,
    now: Date.now(),
  })

  const wait = async (waiting: Waiting) => {
    order = { ...waiting, requestId, isSent, isResumed: isSent }
    try {
      await carryOut(order)
      return null
    } catch (error) {
      if (order.signal.aborted) {
        // What was ended from outside is still to be noted.
        if (waiting.isCurrent()) work.stop(nodeId)
        return endOf('queued')
      }
      waiting.release()
      const end = endOf('error', error)
      noteEnd(end)
      return end
    }
  }
  const onStop = () => {
    if (order.requestId) noteEnd(endOf('queued'))
  }
  return work.start(nodeId, wait, { signal, onStop })
}
