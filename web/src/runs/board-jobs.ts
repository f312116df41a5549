import {
  askMaskEdit,
  askOutpaint,
  type CanvasJob,
  composeLocalEdit,
  forgetOutpaint,
  readUnplaced,
  reportJob,
} from '../api/canvas-jobs'
import { type GenerationAnswer, recoverGeneration } from '../api/generations'
import { messageOf, RequestError } from '../api/request'
import { rest } from '../api/rest'
import { addArrivedItem } from '../model/document/convert'
import type { CanvasDocument, Id } from '../model/types'
import type { CanvasSession } from '../store/session'
import type { RunningWork } from './running-work'

/**
 * Edits that are reserved on the server and placed there as layers of the older board. What an earlier visit left
 * unfinished is brought in here; nothing is ordered anew and no record is ever removed.
 */
export interface BoardJobs {
  /** Takes up everything on this canvas that is not placed yet. */
  resume(): Promise<void>
  /** Waits for one job until its result lies on the canvas. `reply` is what its order was answered with. */
  follow(job: CanvasJob, reply?: GenerationAnswer): Promise<void>
}

interface Options {
  session: CanvasSession
  work: RunningWork
  request: typeof fetch
  /** After a result has got its card. */
  onPlaced(nodeId: Id): void
}

const pause = 3000
const [jobAttempts, outpaintAttempts] = [120, 90]

export function createBoardJobs({ session, work, request, onPlaced }: Options): BoardJobs {
  const tell = (message: string) => session.setStatus(message)

  /**
   * Makes a call that may change the canvas, in turn with the saves, and shows what it has placed. False while nothing
   * is there yet.
   */
  async function bringIn(
    requestId: Id,
    call: () => Promise<CanvasDocument | undefined>,
  ): Promise<boolean> {
    let placed: CanvasDocument | undefined
    await session.adopt(async () => {
      placed = await call()
      return placed ?? null
    })
    const item = placed?.state.items.find(({ id }) => id === requestId)
    if (!placed) return false
    if (item) {
      await session.edit(graph => addArrivedItem(graph, item), { record: false })
      onPlaced(requestId)
    }
    return true
  }

  async function followMaskEdit(canvasId: Id, { requestId }: CanvasJob, signal: AbortSignal) {
    await askMaskEdit(request, canvasId, requestId, 'POST', signal)
    for (let attempt = 0; attempt < jobAttempts; attempt++) {
      let job: CanvasJob = { requestId }
      const isPlaced = await bringIn(requestId, async () => {
        const answer = await askMaskEdit(request, canvasId, requestId, 'GET', signal)
        job = answer.job
        return job.status === 'completed' ? answer.canvas : undefined
      })
      if (isPlaced) return tell('蒙版编辑结果已保存到画布')
      if (job.status === 'failed') throw new Error(job.message || '蒙版编辑失败')
      if (!job.providerTaskId && job.submissionStartedAt) {
        const unclear = '请求已发出，尚未取得上游编号。任务已保留，请管理员核对后恢复。'
        throw new Error(job.message || unclear)
      }
      tell('万相正在修改选区，刷新后可恢复任务…')
      await rest(pause, signal)
      signal.throwIfAborted()
    }
    throw new Error('蒙版编辑仍在处理中，可稍后点击恢复任务')
  }

  /** Waits for the generation of a job. Its order was placed before; it is only asked for. */
  async function awaitGeneration(requestId: Id, first: GenerationAnswer, signal: AbortSignal) {
    let answer = first
    for (let attempt = 0; attempt < jobAttempts; attempt++) {
      if (answer.generation && answer.state !== 'pending') break
      if (attempt > 0 || answer.state === 'pending') await rest(pause, signal)
      signal.throwIfAborted()
      answer = await recoverGeneration(request, requestId, signal).catch(error => {
        const isUnknown = error instanceof RequestError && error.status === 404
        const unknown =
          '任务已留在画布中，但尚未找到生成记录。请稍后点击恢复任务，不会自动重复生图。'
        throw isUnknown ? new Error(unknown) : error
      })
      tell('AI 正在生成，刷新或换电脑后会继续恢复…')
    }
    if (!answer.generation) throw new Error('生成仍在处理中，可稍后点击恢复任务')
    return answer.generation
  }

  async function followGeneration(
    canvasId: Id,
    job: CanvasJob,
    reply: GenerationAnswer,
    signal: AbortSignal,
  ) {
    const { requestId } = job
    const generation = await awaitGeneration(requestId, reply, signal)
    if (generation.status === 'failed') {
      const message = generation.errorMessage || '生成任务失败'
      await reportJob(request, canvasId, requestId, { action: 'failed', message })
      throw new Error(message)
    }
    const isRegion = job.localSelection && !job.precisionEdit
    if (isRegion && generation.localEdit?.state !== 'saved') {
      await composeLocalEdit(request, generation.id)
    }
    signal.throwIfAborted()
    let message: string | undefined
    await bringIn(requestId, async () => {
      const report = { action: 'complete', generationId: generation.id } as const
      const answer = await reportJob(request, canvasId, requestId, report)
      message = answer.job.message
      return answer.canvas
    })
    tell(message || '生成结果已保存到画布')
  }

  async function followOutpaint(canvasId: Id, requestId: Id, signal: AbortSignal): Promise<void> {
    for (let attempt = 0; attempt < outpaintAttempts; attempt++) {
      let answer: Awaited<ReturnType<typeof askOutpaint>> | undefined
      const isPlaced = await bringIn(requestId, async () => {
        answer = await askOutpaint(request, canvasId, requestId, signal).catch(error => {
          if (error instanceof RequestError && error.status === 404) forgetOutpaint(canvasId)
          throw error
        })
        return answer.canvas
      })
      const { status, message, warning, resultAssetId, width, height } = answer?.task ?? {}
      if (status === 'failed') {
        forgetOutpaint(canvasId)
        throw new Error(message || '扩图任务失败')
      }
      if (status === 'unknown') return tell(message || '上游提交状态不明，请勿重复提交')
      if (status === 'succeeded') {
        if (!resultAssetId || !width || !height) throw new Error('扩图结果数据不完整')
        if (!isPlaced) throw new Error('扩图结果尚未写入画布，请稍后恢复')
        forgetOutpaint(canvasId)
        return tell(warning || '扩图结果已保存到画布')
      }
      tell('正在扩图，任务已保存；刷新页面后会继续恢复…')
      await rest(pause, signal)
      signal.throwIfAborted()
    }
    tell('扩图仍在处理，重新打开画布后会继续查询')
  }

  /** Each request is followed once at a time, and ends with the canvas. */
  async function once(
    requestId: Id,
    fallback: string,
    follow: (canvasId: Id, signal: AbortSignal) => Promise<void>,
  ): Promise<void> {
    const { canvasId } = session.state.getState()
    if (!canvasId) return
    await work.start(requestId, async ({ signal }) => {
      try {
        await follow(canvasId, signal)
      } catch (error) {
        if (!signal.aborted) tell(messageOf(error, fallback))
      }
    })
  }

  const follow: BoardJobs['follow'] = (job, reply = {}) =>
    once(job.requestId, '任务恢复失败', (canvasId, signal) =>
      job.provider === 'wanx'
        ? followMaskEdit(canvasId, job, signal)
        : followGeneration(canvasId, job, reply, signal),
    )

  return {
    follow,
    async resume() {
      const { canvasId, editable } = session.state.getState()
      if (!canvasId || !editable) return
      try {
        const { jobs, tasks } = await readUnplaced(request, canvasId)
        for (const job of jobs) follow(job)
        for (const { requestId, status } of tasks) {
          // Whoever learned of it first has told it.
          if (status === 'failed') continue
          once(requestId, '扩图失败', (id, signal) => followOutpaint(id, requestId, signal))
        }
      } catch {
        tell('任务恢复暂不可用，重新打开画布后会继续查询')
      }
    },
  }
}
