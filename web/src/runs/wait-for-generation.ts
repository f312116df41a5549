import {
  type GenerationAnswer,
  postGeneration,
  recoverGeneration,
  stopGeneration,
} from '../api/generations'
import { RequestError } from '../api/request'
import { rest } from '../api/rest'
import { noticeEnd, OutcomeUnknown, type PaidOrder, RequestOver } from './paid-order'
import { stoppedByUser } from './running-work'

const isUnknown = ({ status }: RequestError) => status === 404

export const lostOrder = '没有收到结果，可能已经扣费。请到服务商后台核对；不会自动重新生成。'

/** How an order stands that has brought nothing, and the provider's own words where there are any. */
const lost = ({ hasTask, serviceWords = '' }: GenerationAnswer): string =>
  (hasTask ? '还没有收到结果，任务编号已保留。请稍后查询；重新生成可能再次付费。' : lostOrder) +
  serviceWords

const undelivered = '结果已生成，但还没下载下来。请稍后查询；重新生成会再次付费。'

/** Only an order that the program has never noted was never sent. */
const goneText = ({ cause }: RequestOver): string =>
  cause instanceof RequestError && cause.body.code === 'NEVER_ORDERED'
    ? '上次没有提交成功，未产生费用，可以重新生成'
    : '作品已从历史记录中删除，重新生成会再次付费'

/**
 * Waits until a generation has ended. `build` gives the form of a new order; one that may have been sent is only asked for.
 * An aborted signal ends the waiting, not the work of the provider. When the user has stopped it, nothing more is ordered.
 */
export async function waitForGeneration(
  request: typeof fetch,
  order: PaidOrder,
  build?: () => Promise<FormData>,
): Promise<GenerationAnswer> {
  const { requestId, signal } = order
  const stop = () => {
    if (signal.reason === stoppedByUser) stopGeneration(request, requestId)
  }
  signal.addEventListener('abort', stop)
  try {
    return await askUntilEnd(request, order, build)
  } finally {
    signal.removeEventListener('abort', stop)
  }
}

async function askUntilEnd(
  request: typeof fetch,
  order: PaidOrder,
  build?: () => Promise<FormData>,
): Promise<GenerationAnswer> {
  const { requestId, signal } = order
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

  const place = async (building: Promise<FormData>) => {
    // Large pictures take seconds.
    const form = await order.keep(building)
    signal.throwIfAborted()
    order.isSent = true
    return postGeneration(request, form, signal, order.keep)
  }

  const isNew = build !== undefined && !order.isSent
  let answer = await (isNew ? noticeEnd(place(build()), isRefusedForGood) : askForKnown())
  let polledForDownloads = 0
  while (answer.state === 'pending' || (answer.pendingDownloadCount && !answer.deliveredCount)) {
    signal.throwIfAborted()
    if (answer.outcomeUnknown && !answer.generation?.id) throw new OutcomeUnknown(lost(answer))
    polledForDownloads = answer.state === 'pending' ? 0 : polledForDownloads + 1
    if (polledForDownloads === 2) {
      // The address of one that was ordered earlier may have expired, and then no question ever brings it.
      throw isNew ? new Error(undelivered) : new OutcomeUnknown(undelivered)
    }
    await rest(3500, signal)
    signal.throwIfAborted()
    answer = await ask()
  }
  return answer
}
