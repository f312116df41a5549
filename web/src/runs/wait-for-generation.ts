import { type GenerationAnswer, recoverGeneration } from '../api/generations'
import { messageOf, RequestError } from '../api/request'
import { rest } from '../api/rest'
import type { Id } from '../model/types'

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
    if (error instanceof RequestError && (await isOver(error))) throw new RequestOver(error.message)
    throw error
  }
}

const isUnknown = ({ status }: RequestError) => status === 404

/**
 * Waits until a generation has ended. `submit` orders it; without it the request is only asked for. An aborted
 * signal ends the waiting, not the work of the provider.
 */
export async function waitForGeneration(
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
      // The server notes an order before it goes out.
      const neverSent = '上次没有提交成功，未产生费用，可以重新生成'
      throw error instanceof RequestOver ? new RequestOver(neverSent) : error
    })

  let answer = await (submit ? noticeEnd(submit(), isRefusedForGood) : askForKnown())
  let polledForDownloads = 0
  while (answer.state === 'pending' || (answer.pendingDownloadCount && !answer.deliveredCount)) {
    signal.throwIfAborted()
    if (answer.outcomeUnknown && !answer.generation?.id) {
      const unclear = '中转未返回图片或任务编号，请到中转后台核对原请求；不会自动重新生成。'
      throw new OutcomeUnknown(answer.message || unclear)
    }
    polledForDownloads = answer.state === 'pending' ? 0 : polledForDownloads + 1
    if (polledForDownloads === 2 && !submit) {
      // Its address may have expired, and then no question ever brings it.
      const stillMissing = '结果已生成，但仍然无法下载。可稍后再次查询；重新生成会再次付费。'
      throw new OutcomeUnknown(stillMissing)
    }
    if (polledForDownloads === 2) {
      throw new Error('图片已生成，但下载仍未完成。结果已保留，点击“重试”继续获取；不要重新生成。')
    }
    await rest(interval, signal)
    signal.throwIfAborted()
    answer = await ask()
  }
  return answer
}
