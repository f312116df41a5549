import { expect, test, vi } from 'vitest'
import { scriptedFetch } from '../store/scripted-fetch'
import { messageOf, requestLongJson } from './request'

test.each([
  [
    'AI 接口 HTTP 401：invalid key',
    'AI 接口 HTTP 401：invalid key。API Key 有误或已失效，请重新复制。',
  ],
  [
    'AI 接口 HTTP 402：余额不足。',
    'AI 接口 HTTP 402：余额不足。账户没有这个模型的权限，或余额不足。',
  ],
  [
    'AI 接口 HTTP 429：See https://a.test/keys.',
    'AI 接口 HTTP 429：See https://a.test/keys. 请求过于频繁，请稍后再试；额度用完时请先充值。',
  ],
  ['AI 接口 HTTP 404：没有', 'AI 接口 HTTP 404：没有。接口地址或模型 ID 有误。'],
  ['任务不存在或已过期 HTTP 404：没有', '任务不存在或已过期 HTTP 404：没有'],
  ['AI 接口 HTTP 400：太长', 'AI 接口 HTTP 400：太长'],
])('a refusal comes with what to do: %s', (message, expected) => {
  const told = messageOf(new Error(message), '失败')
  expect(told).toBe(expected)
  expect(messageOf(new Error(told), '失败')).toBe(expected)
})

test('a long call is asked for where the program says, until its own answer is there', async () => {
  vi.useFakeTimers()
  const later = { 'preference-applied': 'respond-async', location: '/later/1' }
  const answers = [
    Response.json({}, { status: 202, headers: later }),
    Response.json({}, { status: 202, headers: later }),
    Response.json({ state: 'pending' }, { status: 202 }),
  ]
  const { request, calls } = scriptedFetch(() => answers.shift() ?? { status: 404 })
  const answer = requestLongJson(request, '/order', { method: 'POST', body: '{}' })
  await vi.runAllTimersAsync()
  expect(await answer).toEqual({ state: 'pending' })
  expect(calls.map(({ method, url }) => `${method} ${url}`)).toEqual([
    'POST /order',
    'GET /later/1',
    'GET /later/1',
  ])

  answers.push(Response.json({}, { status: 202, headers: later }))
  const lost = expect(requestLongJson(request, '/order')).rejects.toMatchObject({ status: 0 })
  await vi.runAllTimersAsync()
  await lost
  vi.useRealTimers()
})
