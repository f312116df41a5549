import { type GenerationAnswer, recoverGeneration, stopGeneration } from '../api/generations'
import { messageOf, RequestError } from '../api/request'
import { rest } from '../api/rest'
import type { Id } from '../model/types'
import { stoppedByUser } from './running-work'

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

/** How an order stands when the waiting for it has ended without a result. */
export interface OrderEnd {
  error: string
  /** Nobody works for it: a new one pays for nothing twice. */
  isOver: boolean
  /** Asking again may never tell more. */
  isUnknown: boolean
}

/** The one rule for all that is ordered. `isSent` says whether anybody may have got the order. */
export const orderEnd = (error: unknown, isSent: boolean, fallback: string): OrderEnd => ({
  error: messageOf(error, fallback),
  isOver: !isSent || error instanceof RequestOver,
  isUnknown: isSent && error instanceof OutcomeUnknown,
})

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

const isUnknown = ({ status }: RequestError) => status === 404

/** How an order stands that has brought nothing, and the provider's own words where there are any. */
const lost = ({ hasTask, serviceWords = '' }: GenerationAnswer): string =>
  (hasTask
    ? '还没有收到结果，任务编号已保留。请稍后查询；重新生成可能再次付费。'
    : '没有收到结果，可能已经扣费。请到服务商后台核对；不会自动重新生成。') + serviceWords

const undelivered = '结果已生成，但还没下载下来。请稍后查询；重新生成会再次付费。'

/** Only an order that the program has never noted was never sent. */
const goneText = ({ cause }: RequestOver): string =>
  cause instanceof RequestError && cause.body.code === 'NEVER_ORDERED'
    ? '上次没有提交成功，未产生费用，可以重新生成'
    : '作品已从历史记录中删除，重新生成会再次付费'

/**
 * Waits until a generation has ended. `submit` orders it; without it the request is only asked for. An aborted
 * signal ends the waiting, not the work of the provider. When the user has stopped it, nothing more is ordered.
 */
export async function waitForGeneration(
  request: typeof fetch,
  requestId: Id,
  signal: AbortSignal,
  submit?: () => Promise<GenerationAnswer>,
  interval?: number,
): Promise<GenerationAnswer> {
  const stop = () => {
    if (signal.reason === stoppedByUser) stopGeneration(request, requestId)
  }
  signal.addEventListener('abort', stop)
  try {
    return await askUntilEnd(request, requestId, signal, submit, interval)
  } finally {
    signal.removeEventListener('abort', stop)
  }
}

async function askUntilEnd(
  request: typeof fetch,
  requestId: Id,
  signal: AbortSignal,
  submit?: () => Promise<GenerationAnswer>,
  interval = 3500,
): Promise<GenerationAnswer> {
  const recover = () => recoverGeneration(request, requestId, signal)
  const ask = () =>
    noticeEnd(recover(), isUnknown).catch(error => {
      const isAnswer = error instanceof RequestError && error.status > 0
      throw isAnswer ? new OutcomeUnknown(error.message) : error
    })
  /** A refusal may also come after the provider was paid, say on a full disk; the server knows. */
  const isRefusedForGood = async ({ status }: RequestError) =>
    (status === 400 || status === 422) &&
    recover().then(
      () => false,
      error => error instanceof RequestError && isUnknown(error),
    )

  const askForKnown = () =>
    ask().catch(error => {
      throw error instanceof RequestOver ? new RequestOver(goneText(error)) : error
    })

  let answer = await (submit ? noticeEnd(submit(), isRefusedForGood) : askForKnown())
  let polledForDownloads = 0
  while (answer.state === 'pending' || (answer.pendingDownloadCount && !answer.deliveredCount)) {
    signal.throwIfAborted()
    if (answer.outcomeUnknown && !answer.generation?.id) throw new OutcomeUnknown(lost(answer))
    polledForDownloads = answer.state === 'pending' ? 0 : polledForDownloads + 1
    if (polledForDownloads === 2) {
      // The address of one that was ordered earlier may have expired, and then no question ever brings it.
      throw submit ? new Error(undelivered) : new OutcomeUnknown(undelivered)
    }
    await rest(interval, signal)
    signal.throwIfAborted()
    answer = await ask()
  }
  return answer
}
