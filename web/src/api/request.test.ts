import { expect, test, vi } from 'vitest'
import { scriptedFetch } from '../store/scripted-fetch'
import { requestLongJson } from './request'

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
