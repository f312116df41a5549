import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { scriptedFetch } from '../store/scripted-fetch'
import { writeDown } from './transcription'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const refused = { status: 409, error: '此语音任务已提交' }
const heard = { text: '各位好' }

/** Asks as often as there are answers to be heard; gives the outcomes and the ids that were sent. */
async function tries(assetId: string, answers: (object | undefined)[], count: number) {
  const { request, calls } = scriptedFetch(() => {
    const answer = answers.shift()
    if (!answer) throw new TypeError('Failed to fetch')
    return answer
  })
  const outcomes: string[] = []
  for (let i = 0; i < count; i++) {
    const text = writeDown(request, 'c', { assetId }).catch((error: Error) => error.message)
    await vi.runAllTimersAsync()
    outcomes.push(await text)
  }
  return { outcomes, ids: calls.map(({ body }) => body.requestId) }
}

test('after a broken connection the same order is asked for until its text is there', async () => {
  const { outcomes, ids } = await tries('a', [undefined, refused, refused, heard, heard], 3)
  expect(outcomes).toEqual(['转写失败', '各位好', '各位好'])
  expect(new Set(ids.slice(0, 4)).size).toBe(1)
  expect(ids[4]).not.toBe(ids[0])
})

test('an order that the server knows to be over is followed by a new one', async () => {
  const unclear = { status: 502, error: '语音服务连接中断' }
  const { outcomes, ids } = await tries('b', [unclear, refused, heard], 3)
  expect(outcomes).toEqual(['语音服务连接中断', '此语音任务已提交', '各位好'])
  expect(ids[1]).toBe(ids[0])
  expect(ids[2]).not.toBe(ids[0])
})
