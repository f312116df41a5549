import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { graphOf, node } from '../model/sample-graph'
import type { CanvasDocument, Id } from '../model/types'
import { createCanvasSession } from '../store/create-session'
import { scriptedFetch } from '../store/scripted-fetch'
import { createBoardJobs } from './board-jobs'
import { createRunningWork } from './running-work'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const item = (id: Id) => ({
  id,
  kind: 'result',
  assetId: `${id}-picture`,
  x: 9,
  y: 9,
  modelId: 'm',
})

/** By the end of the address. `place` puts a layer on the canvas. */
type Answers = Partial<Record<string, (place: (id: Id) => CanvasDocument) => object>>

async function openCanvas(answers: Answers) {
  const dataflow = graphOf([node('old', 'text-display')])
  const state = { items: [], selectedId: null, view: { x: 0, y: 0, scale: 1 }, dataflow }
  let canvas = { id: 'c', title: '', revision: 1, state } as unknown as CanvasDocument
  const place = (id: Id) => {
    const items = [...canvas.state.items, item(id)]
    canvas = { ...canvas, revision: canvas.revision + 1, state: { ...canvas.state, items } }
    return canvas
  }
  const { request, calls } = scriptedFetch(({ method, url, body }) => {
    const answer = Object.entries(answers).find(([end]) => url.endsWith(end))?.[1]
    if (answer) return answer(place)
    if (url.endsWith('/jobs') || url.endsWith('/outpaint')) return { status: 500 }
    if (method === 'PATCH') {
      if (body.revision !== canvas.revision) return { status: 409 }
      canvas = { ...canvas, revision: canvas.revision + 1, state: body.state }
    }
    return { canvas, editable: true }
  })
  const session = createCanvasSession({ request })
  await session.open('c')
  calls.length = 0
  const placed: Id[] = []
  const work = createRunningWork(session)
  const jobs = createBoardJobs({ session, work, request, onPlaced: id => placed.push(id) })
  const now = () => session.state.getState()
  return {
    session,
    jobs,
    work,
    placed,
    status: () => now().status,
    nodes: () => now().graph.nodes.map(({ id }) => id),
    stored: () => canvas.state.dataflow?.nodes.map(({ id }) => id),
    called: (end: string) => calls.filter(({ url }) => url.endsWith(end)).length,
  }
}
const later = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

test('an enlarged picture that the server has placed gets a card, and edits made meanwhile stay', async () => {
  let polls = 0
  const canvas = await openCanvas({
    '/outpaint': () => ({ tasks: [{ requestId: 'r' }] }),
    '/outpaint?requestId=r': place => {
      polls += 1
      if (polls < 3) return { task: { requestId: 'r', status: 'running' } }
      const task = { status: 'succeeded', resultAssetId: 'a', width: 2, height: 1 }
      return { task, canvas: place('r') }
    },
  })
  await canvas.jobs.resume()
  await later(1)
  expect(canvas.status()).toBe('正在扩图，任务已保存；刷新页面后会继续恢复…')
  await canvas.jobs.resume()
  canvas.session.edit(graph => ({ ...graph, nodes: [...graph.nodes, node('new', 'ai-chat')] }))
  await later(9)
  expect(polls, 'asked for by one loop').toBe(3)
  expect(canvas.nodes()).toEqual(['old', 'new', 'r'])
  expect(canvas.stored()).toEqual(['old', 'new', 'r'])
  expect([canvas.placed, canvas.status()]).toEqual([['r'], '扩图结果已保存到画布'])
  expect(canvas.session.state.getState().saveError).toBeNull()
})

test('the generation of a job is asked for, finished and placed', async () => {
  const generation = { id: 'g', status: 'completed', localEdit: { state: 'pending' } }
  const answers = [
    { status: 202, state: 'pending' },
    { state: 'completed', generation },
  ]
  const canvas = await openCanvas({
    'c/jobs': () => ({ jobs: [{ requestId: 'r', localSelection: true }] }),
    '/recover': () => answers.shift() ?? { status: 500 },
    '/compose': () => ({}),
    '/jobs/r': place => ({ job: { requestId: 'r', message: '已放入' }, canvas: place('r') }),
  })
  await canvas.jobs.resume()
  await later(4)
  expect([canvas.called('/compose'), canvas.called('/api/generate')]).toEqual([1, 0])
  expect([canvas.nodes(), canvas.status()]).toEqual([['old', 'r'], '已放入'])
})

test.each([
  {
    name: 'a job whose generation nobody knows',
    job: { requestId: 'r' },
    answers: { '/recover': () => ({ status: 404, error: '恢复任务不存在' }) },
    status: '任务已留在画布中，但尚未找到生成记录。请稍后点击恢复任务，不会自动重复生图。',
  },
  {
    name: 'a failed generation',
    job: { requestId: 'r' },
    answers: {
      '/recover': () => ({ generation: { id: 'g', status: 'failed', errorMessage: '余额不足' } }),
      '/jobs/r': () => ({ job: {} }),
    },
    status: '余额不足',
  },
  {
    name: 'a mask edit of which only the order is known',
    job: { requestId: 'r', provider: 'wanx' },
    answers: { '/wanx': () => ({ job: { requestId: 'r', submissionStartedAt: 'then' } }) },
    status: '请求已发出，尚未取得上游编号。任务已保留，请管理员核对后恢复。',
  },
])('$name ends with its reason', async ({ job, answers, status }) => {
  const canvas = await openCanvas({ 'c/jobs': () => ({ jobs: [job] }), ...answers })
  await canvas.jobs.resume()
  await later(600)
  expect([canvas.status(), canvas.nodes()]).toEqual([status, ['old']])
  expect(canvas.called('/recover') + canvas.called('/wanx')).toBeLessThanOrEqual(2)
})

test('nothing is asked any more once the canvas is left, and lists that cannot be read are empty', async () => {
  const running = { task: { requestId: 'r', status: 'running' } }
  const canvas = await openCanvas({
    '/outpaint': () => ({ tasks: [{ requestId: 'r' }] }),
    '=r': () => running,
  })
  await canvas.jobs.resume()
  await later(4)
  canvas.work.dispose()
  const asked = canvas.called('=r')
  await later(30)
  expect(canvas.called('=r')).toBe(asked)
})

test('an out-painting that has failed before is told of no more', async () => {
  const canvas = await openCanvas({
    '/outpaint': () => ({ tasks: [{ requestId: 'r', status: 'failed', message: '余额不足' }] }),
  })
  await canvas.jobs.resume()
  expect(canvas.called('/outpaint?requestId=r')).toBe(0)
  expect(canvas.status()).toBe('')
})
