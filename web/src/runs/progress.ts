import { type GenerationProgress, readProgress } from '../api/generations'
import { rest } from '../api/rest'
import type { Id } from '../model/types'

type Listener = (progress: GenerationProgress) => void

export interface ProgressFeed {
  /** Tells how a generation proceeds about once a second, until the returned function is called. */
  watch(requestId: Id, listener: Listener): () => void
}

interface Poll {
  listeners: Set<Listener>
  last?: GenerationProgress
  end: AbortController
}

/** However many cards watch a request, the server is asked once. */
export function createProgressFeed(request: typeof fetch): ProgressFeed {
  const polls = new Map<Id, Poll>()

  async function run(requestId: Id, poll: Poll): Promise<void> {
    const { signal } = poll.end
    while (!signal.aborted) {
      // The server knows nothing of a request that has just been sent.
      await rest(1000, signal)
      // A failed question means nothing for the generation; the next one follows anyway.
      const progress = await readProgress(request, requestId, signal).catch(() => undefined)
      if (signal.aborted) return
      if (progress) {
        // Whoever waits for the order tells what is known of it.
        if (progress.phase === 'unknown') delete progress.message
        poll.last = progress
        for (const listener of poll.listeners) listener(progress)
      }
    }
  }

  return {
    watch(requestId, listener) {
      let poll = polls.get(requestId)
      if (!poll) {
        poll = { listeners: new Set(), end: new AbortController() }
        polls.set(requestId, poll)
        run(requestId, poll)
      }
      const { listeners, last, end } = poll
      listeners.add(listener)
      if (last) listener(last)
      return () => {
        listeners.delete(listener)
        if (listeners.size > 0 || end.signal.aborted) return
        end.abort()
        polls.delete(requestId)
      }
    },
  }
}

const KB = 1024
const MB = KB * KB

function byteSize(bytes: number): string {
  if (bytes >= MB) return `${(bytes / MB).toFixed(1)} MB`
  return bytes >= KB ? `${(bytes / KB).toFixed(1)} KB` : `${Math.round(bytes)} B`
}

/** The part that has arrived, from 0 to 1, as far as the whole is known. */
export function downloadedPart(progress?: GenerationProgress): number | undefined {
  if (progress?.phase !== 'downloading' || !progress.totalBytes) return undefined
  return Math.min(1, (progress.receivedBytes ?? 0) / progress.totalBytes)
}

/** How a running generation stands, in words. */
export function describeProgress(progress?: GenerationProgress): {
  label: string
  detail?: string
} {
  switch (progress?.phase) {
    case 'unknown':
      return { label: '结果待核对' }
    case 'saving':
    case 'completed':
      return { label: '正在保存图像' }
    case 'download-pending':
      return { label: '等待恢复下载', detail: progress.message }
    case 'downloading': {
      const { receivedBytes = 0, totalBytes, bytesPerSecond = 0 } = progress
      const part = downloadedPart(progress)
      const received = byteSize(receivedBytes)
      const figures = [
        part !== undefined && `${Math.floor(part * 100)}%`,
        totalBytes ? `${received} / ${byteSize(totalBytes)}` : received,
        `${byteSize(bytesPerSecond)}/s`,
      ]
      return { label: '下载中', detail: figures.filter(Boolean).join(' · ') }
    }
    default:
      return { label: '生成中', detail: progress?.message }
  }
}

/** "01:05", with hours "01:01:05". */
export function elapsedText(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000))
  const parts = [Math.floor(seconds / 60) % 60, seconds % 60]
  const hours = Math.floor(seconds / 3600)
  return [...(hours ? [hours] : []), ...parts].map(part => String(part).padStart(2, '0')).join(':')
}
