import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { graphOf, node, nodeOf } from '../../model/sample-graph'
import type { CanvasDocument, Dataflow } from '../../model/types'
import { createRunningWork } from '../../runs/running-work'
import { createCanvasSession } from '../../store/create-session'
import { scriptedFetch } from '../../store/scripted-fetch'
import type { Editor } from '../editor'
import { transcribeCard } from './transcribe'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const sound = graphOf([node('s', 'audio-display', { assetId: 'a' })])
const broken = {}
const running = { status: 409, error: '仍在处理' }
const unclear = { status: 409, error: '需要核对', code: 'UPSTREAM_UNCERTAIN' }
const refused = { status: 400, error: '余额不足', code: 'UPSTREAM_REJECTED' }
const heard = { text: '各位好' }

async function openCanvas(graph: Dataflow, answers: object[], mayPayTwice = false) {
  let canvas = {
    ...{ id: 'c', title: '', revision: 1 },
    state: { items: [], selectedId: null, view: { x: 0, y: 0, scale: 1 }, dataflow: graph },
  } as unknown as CanvasDocument
  const { request, calls } = scriptedFetch(({ method, url, body }) => {
    if (url.endsWith('/media')) {
      const answer = answers.shift()
      if (answer === broken) throw new TypeError('Failed to fetch')
      return answer ?? heard
    }
    if (method === 'PATCH') {
      canvas = { ...canvas, revision: canvas.revision + 1, state: body.state }
    }
    return { canvas, editable: true }
  })
  const session = createCanvasSession({ request })
  await session.open('c')
  const ask = vi.fn(async () => mayPayTwice)
  const notify = vi.fn()
  const work = createRunningWork(session)
  const editor = { session, request, work, ask, notify, edit: session.edit } as unknown as Editor
  return {
    ask,
    work,
    stored: () => canvas.state.dataflow as Dataflow,
    said: () => notify.mock.lastCall?.[0],
    ids: () => calls.filter(({ url }) => url.endsWith('/media')).map(({ body }) => body.requestId),
    async press() {
      const done = transcribeCard(editor, 's', { assetId: 'a' })
      await vi.advanceTimersByTimeAsync(20_000)
      return done
    },
  }
}

test('whoever comes back asks for the transcript that was ordered before', async () => {
  const first = await openCanvas(sound, [broken])
  await first.press()
  const second = await openCanvas(first.stored(), [running, heard, heard])
  await second.press()
  expect(new Set([...first.ids(), ...second.ids()]).size).toBe(1)
  expect(second.said()).toBe('转写已保存，可从文字端口输出')
  expect(nodeOf(second.stored(), 's').transcript).toBe('各位好')
  await second.press()
  expect(new Set(second.ids()).size, 'a new one after the text has come').toBe(2)
})

test('a recording in which nobody speaks is heard once', async () => {
  const known = graphOf([node('s', 'audio-display', { assetId: 'a', transcript: '各位好' })])
  const canvas = await openCanvas(known, [{ text: '' }, heard])
  await canvas.press()
  expect(canvas.said()).toBe('没有听到说话声，未写入文字')
  expect(nodeOf(canvas.stored(), 's')).toMatchObject({ transcript: '各位好', data: {} })
  await canvas.press()
  expect(new Set(canvas.ids()).size, 'that order is over').toBe(2)
})

test.each([
  ['of which nobody knows', unclear, false, 1],
  ['of which nobody knows, when the user takes the risk,', unclear, true, 2],
  ['that was refused', refused, false, 2],
])('an order %s is followed by a new one at most', async (_, answer, mayPayTwice, orders) => {
  const canvas = await openCanvas(sound, [answer], mayPayTwice)
  await canvas.press()
  if (!mayPayTwice) await canvas.press()
  expect(new Set(canvas.ids()).size).toBe(orders)
  expect(canvas.ask).toHaveBeenCalledTimes(answer === unclear ? 1 : 0)
})
