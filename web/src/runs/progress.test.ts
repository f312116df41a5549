import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GenerationProgress } from '../api/generations'
import { scriptedFetch } from '../store/scripted-fetch'
import { createProgressFeed, describeProgress, elapsedText } from './progress'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('however many cards watch a request, it is asked for once a second, and no longer than needed', async () => {
  let phase = 'generating'
  const { request, calls } = scriptedFetch(() => ({ phase }))
  const feed = createProgressFeed(request)
  const seen: string[] = []
  const unwatch = feed.watch('a b', progress => seen.push(progress.phase))
  await vi.advanceTimersByTimeAsync(1500)
  const leave = feed.watch('a b', progress => seen.push(`late ${progress.phase}`))
  phase = 'saving'
  await vi.advanceTimersByTimeAsync(600)
  expect(seen).toEqual(['generating', 'late generating', 'saving', 'late saving'])
  expect(calls.map(({ url }) => url)).toEqual(
    Array(2).fill('/api/generate/progress?clientRequestId=a+b'),
  )
  unwatch()
  unwatch()
  await vi.advanceTimersByTimeAsync(1000)
  expect(calls).toHaveLength(3)
  leave()
  await vi.advanceTimersByTimeAsync(5000)
  expect(calls).toHaveLength(3)
})

const MB = 1024 * 1024

test.each<[GenerationProgress | undefined, string, string?]>([
  [undefined, '生成中'],
  [{ phase: 'generating' }, '生成中'],
  [{ phase: 'generating', message: '服务繁忙' }, '生成中', '服务繁忙'],
  [{ phase: 'unknown' }, '结果待核对'],
  [{ phase: 'completed' }, '正在保存图像'],
  [{ phase: 'download-pending' }, '等待恢复下载'],
  [
    { phase: 'downloading', receivedBytes: 3.1 * MB, totalBytes: 5 * MB, bytesPerSecond: 1300 },
    '下载中',
    '62% · 3.1 MB / 5.0 MB · 1.3 KB/s',
  ],
  [
    { phase: 'downloading', receivedBytes: 900, totalBytes: null, bytesPerSecond: 0 },
    '下载中',
    '900 B · 0 B/s',
  ],
])('%o', (progress, label, detail) => {
  expect(describeProgress(progress)).toEqual(detail ? { label, detail } : { label })
})

test.each([
  [0, '00:00'],
  [65_999, '01:05'],
  [3_665_000, '01:01:05'],
])('%i ms is %s', (time, text) => expect(elapsedText(time)).toBe(text))
