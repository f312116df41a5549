import { expect, test } from 'vitest'
import { scriptedFetch } from '../store/scripted-fetch'
import { writeDown } from './transcription'

test('a broken connection pays for no second transcription, a refusal ends the order', async () => {
  const answers: (() => object)[] = [
    () => {
      throw new TypeError('Failed to fetch')
    },
    () => ({ status: 409, error: '此语音任务已提交' }),
    () => ({ text: '各位好' }),
    () => ({ text: '各位好' }),
  ]
  const { request, calls } = scriptedFetch(() => (answers.shift() as () => object)())
  const order = () => writeDown(request, 'c', { assetId: 'a' })
  await expect(order()).rejects.toThrow()
  await expect(order()).rejects.toThrow('此语音任务已提交')
  expect(await order()).toBe('各位好')
  await order()
  const ids = calls.map(({ body }) => body.requestId)
  expect(ids[1]).toBe(ids[0])
  expect(new Set(ids).size).toBe(3)
})
