import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { localEditWork } from '../model/flow/local-edits'
import { updateNode } from '../model/graph/edit'
import { removeItems } from '../model/graph/remove'
import { forgetRequest } from '../model/graph/runs'
import { graphOf, node, nodeOf } from '../model/sample-graph'
import type { CanvasDocument, Dataflow, DataflowNode } from '../model/types'
import { createCanvasSession } from '../store/create-session'
import { createModelCatalog } from '../store/model-catalog'
import { type SentCall, scriptedFetch } from '../store/scripted-fetch'
import { createNodeRunner } from './node-runner'
import { createRunningWork } from './running-work'
import { lostOrder } from './wait-for-generation'

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }))
afterEach(() => void vi.useRealTimers())

const openai = 'openai-v1-images-generations'
const models = [
  { id: 'gpt-image-2', label: 'GPT Image 2', series: 'openai', providerProtocol: openai },
  { id: 'h3', series: 'minimax-h3', mediaKind: 'video' as const },
]
const speech = { modelIds: ['speech-2.8'], defaultModelId: 'speech-2.8', models: [] }

/** Answers by path; a list is used up one by one, and its last entry stays. */
type Script = Record<string, object | object[] | (() => object | Promise<object>)>

const files = '/api/ai-canvases/c/assets/'
const done = { state: 'completed', generation: { id: 'g', modelName: 'GPT Image 2' } }
const pending = { status: 202, state: 'pending' }
const broken = () => {
  throw new TypeError('Failed to fetch')
}

async function openCanvas(graph: Dataflow, script: Script = {}) {
  let canvas = {
    id: 'c',
    title: '',
    revision: 1,
    state: { items: [], selectedId: null, view: { x: 0, y: 0, scale: 1 }, dataflow: graph },
  } as unknown as CanvasDocument
  const failSaves: object[] = []
  const answers: Script = {
    '/api/generate': done,
    '/api/generate/recover': done,
    '/api/generate/progress': { status: 404 },
    '/api/ai-canvases/c/dataflow-results': { assets: [{ id: 'r' }] },
    ...script,
  }
  const { request, calls } = scriptedFetch(({ method, url, body }: SentCall) => {
    const path = url.split('?')[0]
    const answer = answers[path]
    if (answer) {
      if (Array.isArray(answer)) return answer.length > 1 ? answer.shift() : answer[0]
      return typeof answer === 'function' ? answer() : answer
    }
    if (path.startsWith(files)) return new Response(path, { headers: { 'content-type': 'x/y' } })
    if (method === 'PATCH') {
      const failure = failSaves.shift()
      if (failure) return failure
      canvas = { ...canvas, revision: canvas.revision + 1, state: body.state }
    }
    return { canvas, editable: true }
  })
  const session = createCanvasSession({ request })
  await session.open('c')
  calls.length = 0

  const catalog = createModelCatalog(request)
  catalog.state.setState({ models, assistantModels: { speech } })
  const work = createRunningWork(session)
  const runner = createNodeRunner({
    session,
    work,
    catalog,
    request,
    isEditable: () => true,
    pixels: {
      workOnPicture: (async (task: string) => new Blob([task])) as never,
      measure: async address =>
        address.includes('whole') ? { width: 100, height: 100 } : { width: 40, height: 30 },
      findSelected: async () => ({ x: 0, y: 0, width: 1, height: 1 }),
      async buildOutpaintFrame() {
        return { image: new Blob(), mask: new Blob(), aspectRatio: '1:1', instruction: '扩展' }
      },
    },
  })
  const graphNow = () => session.state.getState().graph
  return {
    session,
    runner,
    work,
    failSaves,
    stored: () => canvas.state.dataflow as Dataflow,
    node: (id = 'n') => nodeOf(graphNow(), id),
    result: () => graphNow().nodes.find(({ kind }) => kind.endsWith('-display')) as DataflowNode,
    /** What was called, without the progress; an edit says what became of the node's request. */
    calls: () =>
      calls
        .filter(({ url }) => !url.includes('/progress'))
        .map(({ method, url, body }) => {
          if (method !== 'PATCH') return url
          const request = nodeOf(body.state.dataflow, 'n').data?.requestId
          return request ? 'save with request' : 'save'
        }),
    sent: (path: string) => calls.filter(({ url }) => url === path).map(({ body }) => body),
  }
}

const generator = (fields: Partial<DataflowNode> = {}) =>
  node('n', 'ai-image-openai', { prompt: '山', ...fields })
const waiting = (fields: Partial<DataflowNode> = {}) =>
  generator({ status: 'running', data: { requestId: 'old', generationStartedAt: 5 }, ...fields })

/** Runs while the time goes on by itself. */
async function runToEnd(run: Promise<unknown>): Promise<unknown> {
  await vi.advanceTimersByTimeAsync(60_000)
  return run
}

test('the request is stored before it is sent, and the results stand beside the node', async () => {
  const canvas = await openCanvas(graphOf([generator()]), {
    '/api/generate': pending,
    '/api/generate/recover': [pending, done],
  })
  const run = canvas.runner.run('n')
  await vi.advanceTimersByTimeAsync(100)
  expect(canvas.session.state.getState().runs.has('n')).toBe(true)
  expect(canvas.result()).toMatchObject({ title: '生成结果', status: 'running' })
  expect(await canvas.runner.run('n')).toEqual({ ok: false, error: '节点正在运行，请等待完成' })

  expect(await runToEnd(run)).toEqual({ ok: true })
  expect(canvas.calls()).toEqual([
    'save with request',
    '/api/generate',
    '/api/generate/recover',
    '/api/generate/recover',
    '/api/ai-canvases/c/dataflow-results',
    'save',
  ])
  const { requestId } = canvas.result().data ?? {}
  expect(requestId).toBeUndefined()
  const [form] = canvas.sent('/api/generate')
  expect(form.get('clientRequestId')).toBe(canvas.result().data?.generationRequestId)
  expect(nodeOf(canvas.stored(), 'n')).toMatchObject({
    status: 'ready',
    assetIds: ['r'],
    modelId: 'gpt-image-2',
    data: { requestId: null, generationId: 'g', modelSeries: 'openai' },
  })
  expect(canvas.result()).toMatchObject({
    assetIds: ['r'],
    status: 'ready',
    data: { generationElapsedMs: 7000 },
  })
  expect(canvas.stored().imageModelLabels).toEqual({ r: 'GPT Image 2' })
  expect(canvas.session.state.getState().runs.size).toBe(0)
})

test.each([
  ['pictures', generator(), '3 张中收到 1 张：超时'],
  ['films', { ...generator(), kind: 'ai-video-minimax' as const }, '3 个中收到 1 个：超时'],
])('an order that failed in part says how many %s are missing and why', async (_, maker, error) => {
  const generation = { id: 'g', status: 'partial', quantity: 3, errorMessage: '超时\n超时' }
  const canvas = await openCanvas(graphOf([maker]), {
    '/api/generate': [{ state: 'completed', generation }, done],
  })
  expect(await canvas.runner.run('n')).toEqual({ ok: true })
  expect(canvas.node()).toMatchObject({ status: 'ready', error, assetIds: ['r'] })
  await canvas.runner.run('n')
  expect(canvas.node().error).toBeUndefined()
})

describe('what ends a request', () => {
  const results = '/api/ai-canvases/c/dataflow-results'
  const missing = { status: 404, error: '恢复任务不存在' }
  const refusal = { status: 400, error: '内容不合规' }

  test.each<[string, 'over' | 'kept' | 'unknown', Script, string]>([
    [
      'refused, and nothing is under way',
      'over',
      { '/api/generate': refusal, '/api/generate/recover': missing },
      '内容不合规',
    ],
    [
      'refused after the provider was paid',
      'kept',
      { '/api/generate': refusal, '/api/generate/recover': pending },
      '内容不合规',
    ],
    [
      'refused, and the second question got lost',
      'kept',
      { '/api/generate': refusal, '/api/generate/recover': broken },
      '内容不合规',
    ],
    [
      'a fault of the provider',
      'kept',
      { '/api/generate': { status: 502, error: '超时' }, '/api/generate/recover': missing },
      '超时',
    ],
    [
      'a dropped connection',
      'kept',
      { '/api/generate': broken, '/api/generate/recover': missing },
      '连接已中断，请稍后查询已提交的任务',
    ],
    [
      'forgotten by the server',
      'over',
      { '/api/generate': pending, '/api/generate/recover': missing },
      '恢复任务不存在',
    ],
    [
      'not to be asked for just now',
      'unknown',
      { '/api/generate': pending, '/api/generate/recover': { status: 400, error: '模型已停用' } },
      '模型已停用',
    ],
    [
      'failed for good',
      'over',
      { [results]: { status: 422, error: '图片审核未通过' } },
      '图片审核未通过',
    ],
    ['still being saved', 'kept', { [results]: { status: 409, error: '请稍后' } }, '请稍后'],
    ['not readable just now', 'kept', { [results]: refusal }, '内容不合规'],
    [
      'an answer that was lost',
      'unknown',
      { '/api/generate': { ...pending, outcomeUnknown: true, serviceWords: '余额不足' } },
      '没有收到结果，可能已经扣费。请到服务商后台核对；不会自动重新生成。余额不足',
    ],
    [
      'a task that ended without a result',
      'unknown',
      { '/api/generate': { ...pending, outcomeUnknown: true, hasTask: true } },
      '还没有收到结果，任务编号已保留。请稍后查询；重新生成可能再次付费。',
    ],
    [
      'made but not downloaded',
      'kept',
      {
        '/api/generate/recover': { ...done, pendingDownloadCount: 1, deliveredCount: 0 },
        '/api/generate': pending,
      },
      '结果已生成，但还没下载下来。请稍后查询；重新生成会再次付费。',
    ],
    [
      'no results named',
      'unknown',
      { '/api/generate': { state: 'completed', errors: ['空'] } },
      '空',
    ],
  ])('%s: %s', async (_, outcome, script, error) => {
    const canvas = await openCanvas(graphOf([generator()]), script)
    expect(await runToEnd(canvas.runner.run('n'))).toEqual({ ok: false, error })
    expect(canvas.node()).toMatchObject({ status: 'error', error })
    expect(canvas.result()).toMatchObject({ status: 'error', error })
    expect(typeof canvas.node().data?.requestId).toBe(outcome === 'over' ? 'object' : 'string')
    expect(canvas.sent('/api/generate')).toHaveLength(1)

    // Only then the user may let go of it.
    expect(canvas.node().data?.outcomeUnknown === true).toBe(outcome === 'unknown')
    if (outcome === 'unknown') canvas.session.edit(graph => forgetRequest(graph, 'n', 0))
    const isNew = outcome !== 'kept'
    const before = canvas.calls().length
    canvas.runner.run('n')
    await vi.advanceTimersByTimeAsync(100)
    canvas.work.dispose()
    const next = canvas
      .calls()
      .slice(before)
      .find(call => !call.startsWith('save'))
    expect(next).toBe(isNew ? '/api/generate' : '/api/generate/recover')
    const displays = canvas.session.state.getState().graph.nodes.length
    expect(displays, 'the second run uses the card of the first').toBe(2)
  })
})

test('after a reload the old request is asked for, whatever became of the model', async () => {
  const canvas = await openCanvas(graphOf([waiting({ modelId: 'gone', prompt: '' })]))
  expect(await canvas.runner.run('n')).toEqual({ ok: true })
  expect(canvas.calls()).not.toContain('/api/generate')
  expect(canvas.sent('/api/generate/recover')).toEqual([{ clientRequestId: 'old' }])
  expect(canvas.node()).toMatchObject({ modelId: 'gone', assetIds: ['r'] })
  expect(canvas.result().data?.generationElapsedMs, 'nobody saw when it was ready').toBe(null)
})

test('after a reload words that have changed since the order put its results out of date', async () => {
  const first = await openCanvas(graphOf([generator()]), { '/api/generate': pending })
  first.runner.run('n')
  await vi.advanceTimersByTimeAsync(100)
  const left = first.stored()
  const second = await openCanvas(updateNode(left, 'n', item => ({ ...item, prompt: '海' })))
  expect(await second.runner.run('n')).toEqual({ ok: true })
  expect(second.node()).toMatchObject({ status: 'stale', assetIds: ['r'] })
})

test.each([
  ['NEVER_ORDERED', '上次没有提交成功，未产生费用，可以重新生成'],
  [undefined, '作品已从历史记录中删除，重新生成会再次付费'],
])(
  'of a request that is gone only the program knows whether it cost anything: %s',
  async (code, error) => {
    const missing = { status: 404, error: '不存在', code }
    const canvas = await openCanvas(graphOf([waiting()]), { '/api/generate/recover': missing })
    expect(await canvas.runner.run('n')).toEqual({ ok: false, error })
    expect(canvas.node().data?.requestId).toBeNull()
  },
)

test('a result that still cannot be downloaded when it is asked for may be let go of', async () => {
  const missing = { ...done, pendingDownloadCount: 1, deliveredCount: 0 }
  const canvas = await openCanvas(graphOf([waiting()]), { '/api/generate/recover': missing })
  expect(await runToEnd(canvas.runner.run('n'))).toMatchObject({ ok: false })
  expect(canvas.node().data).toMatchObject({ requestId: 'old', outcomeUnknown: true })
  expect(canvas.calls()).not.toContain('/api/generate')
})

test.each([
  ['the canvas cannot be stored', '节点尚未保存，已停止提交'],
  ['a picture cannot be read', '接入图像无法读取，请重新关联'],
])('nothing is sent when %s, and the next run begins anew', async (reason, error) => {
  const own = generator({ referenceAssetIds: ['a'] })
  const script: Script = { [`${files}a`]: { status: 404 } }
  const canvas = await openCanvas(graphOf([own]), reason.includes('picture') ? script : {})
  if (reason.includes('canvas')) canvas.failSaves.push({ status: 500 })
  expect(await canvas.runner.run('n')).toEqual({ ok: false, error })
  expect(canvas.calls().filter(call => !call.startsWith('save'))).not.toContain('/api/generate')
  expect(canvas.node()).toMatchObject({ status: 'error', data: { requestId: null } })
})

test('a resumed request is kept when the canvas cannot be stored', async () => {
  const canvas = await openCanvas(graphOf([waiting()]))
  canvas.failSaves.push({ status: 500 })
  expect(await canvas.runner.run('n')).toMatchObject({ ok: false })
  expect(canvas.node().data?.requestId).toBe('old')
  expect(canvas.calls()).not.toContain('/api/generate/recover')
})

test('refused combinations save and send nothing but the reason', async () => {
  const canvas = await openCanvas(graphOf([generator({ prompt: '' })]))
  const error = '请填写提示词或接入文本'
  expect(await canvas.runner.run('n')).toEqual({ ok: false, error })
  expect(canvas.node()).toMatchObject({ status: 'error', error })
  expect(canvas.calls()).toEqual(['save'])
  expect(canvas.result()).toBeUndefined()
})

describe('stopping', () => {
  const never = () => new Promise<object>(() => {})
  const told = '已停止等待，稍后可查询已提交的任务'

  test.each(['by the user', 'by the caller'])('%s keeps the request', async how => {
    const canvas = await openCanvas(graphOf([generator()]), { '/api/generate': never })
    const caller = new AbortController()
    const run = canvas.runner.run('n', caller.signal)
    await vi.advanceTimersByTimeAsync(100)
    if (how === 'by the user') canvas.work.stop('n')
    else caller.abort()
    expect(await run).toEqual({ ok: false, error: told })
    // What is still to be ordered goes only when the user says so.
    const { requestId } = canvas.node().data ?? {}
    const stop = `/api/generate?clientRequestId=${requestId}`
    expect(canvas.calls().includes(stop)).toBe(how === 'by the user')
    expect(canvas.node()).toMatchObject({ status: 'queued', error: told })
    expect(canvas.result()).toMatchObject({ status: 'queued' })
    expect(canvas.session.state.getState().runs.size).toBe(0)

    expect(await canvas.runner.run('n')).toEqual({ ok: true })
    expect(canvas.sent('/api/generate')).toHaveLength(1)
  })

  test('before anything was sent drops the request', async () => {
    const canvas = await openCanvas(graphOf([generator()]))
    const run = canvas.runner.run('n')
    await Promise.resolve()
    canvas.work.stop('n')
    await run
    expect(canvas.sent('/api/generate')).toHaveLength(0)
    expect(canvas.node().data?.requestId ?? null).toBeNull()
  })

  test('leaving the canvas writes nothing', async () => {
    const canvas = await openCanvas(graphOf([generator()]), { '/api/generate': never })
    const run = canvas.runner.run('n')
    await vi.advanceTimersByTimeAsync(100)
    const before = canvas.calls().length
    canvas.work.dispose()
    await run
    expect(canvas.calls()).toHaveLength(before)
    expect(nodeOf(canvas.stored(), 'n').status).toBe('running')
  })
})

describe('edits while a node runs', () => {
  const slow: Script = { '/api/generate': pending, '/api/generate/recover': [pending, done] }
  const moved = (graph: Dataflow) => updateNode(graph, 'n', item => ({ ...item, x: 50 }))

  test('stay, and undo takes back the edit, not the results', async () => {
    const canvas = await openCanvas(graphOf([generator()]), slow)
    const run = canvas.runner.run('n')
    await vi.advanceTimersByTimeAsync(100)
    canvas.session.edit(moved)
    await runToEnd(run)
    expect(canvas.node()).toMatchObject({ x: 50, assetIds: ['r'] })
    canvas.session.undo()
    expect(canvas.node()).toMatchObject({ x: 0, status: 'ready', assetIds: ['r'] })
    expect(canvas.result().assetIds).toEqual(['r'])
    canvas.session.redo()
    expect(canvas.node()).toMatchObject({ x: 50, assetIds: ['r'] })
  })

  test('put the results out of date when they change the prompt', async () => {
    const canvas = await openCanvas(graphOf([generator()]), slow)
    const run = canvas.runner.run('n')
    await vi.advanceTimersByTimeAsync(100)
    canvas.session.edit(graph => updateNode(graph, 'n', item => ({ ...item, prompt: '海' })))
    await runToEnd(run)
    expect(canvas.node()).toMatchObject({ status: 'stale', assetIds: ['r'] })
    expect(canvas.result().status).toBe('ready')
  })

  test('an undo does not forget the request', async () => {
    const canvas = await openCanvas(graphOf([generator()]), slow)
    canvas.session.edit(moved)
    const run = canvas.runner.run('n')
    await vi.advanceTimersByTimeAsync(100)
    canvas.session.undo()
    expect(await runToEnd(run)).toEqual({ ok: true })
    expect(canvas.node()).toMatchObject({ x: 0, assetIds: ['r'] })
    expect(canvas.sent('/api/generate')).toHaveLength(1)
  })

  test('an undo does not take away a node whose order runs', async () => {
    const canvas = await openCanvas(graphOf([]), slow)
    canvas.session.edit(graph => ({ ...graph, nodes: [generator()] }))
    const run = canvas.runner.run('n')
    await vi.advanceTimersByTimeAsync(100)
    canvas.session.undo()
    expect(await runToEnd(run)).toEqual({ ok: true })
    expect(canvas.node()).toMatchObject({ assetIds: ['r'] })
  })

  test('the form holds what was checked', async () => {
    const canvas = await openCanvas(graphOf([generator()]))
    const run = canvas.runner.run('n')
    await Promise.resolve()
    canvas.session.edit(graph => updateNode(graph, 'n', item => ({ ...item, prompt: '' })))
    await run
    expect(canvas.sent('/api/generate')[0].get('prompt')).toBe('山')
  })
})

test('results that cannot be stored stay on the canvas and are asked for again after a reload', async () => {
  const canvas = await openCanvas(graphOf([generator()]))
  canvas.failSaves.push(...([undefined, { status: 500 }] as object[]))
  const error = '生成结果尚未保存，请重试保存'
  expect(await canvas.runner.run('n')).toEqual({ ok: false, error })
  expect(canvas.node()).toMatchObject({ status: 'ready', assetIds: ['r'] })
  expect(nodeOf(canvas.stored(), 'n').data?.requestId).toEqual(expect.any(String))
})

describe('speech', () => {
  const media = '/api/ai-canvases/c/media'
  const speaker = (fields: Partial<DataflowNode> = {}) =>
    node('n', 'ai-tts', { prompt: '你好', ...fields })

  test('is delivered as sound', async () => {
    const canvas = await openCanvas(graphOf([speaker()]), { [media]: { asset: { id: 's' } } })
    expect(await canvas.runner.run('n')).toEqual({ ok: true })
    expect(canvas.calls()).toEqual(['save with request', media, 'save'])
    expect(canvas.result()).toMatchObject({ kind: 'audio-display', assetIds: ['s'] })
    expect(canvas.sent(media)[0]).toMatchObject({ action: 'speech', isOrdered: false })
    expect(canvas.node().modelId).toBe('speech-2.8')
  })

  test.each([
    ['over', { status: 400, error: '拒绝', code: 'UPSTREAM_REJECTED' }],
    ['over', { status: 409, error: '曾拒绝', code: 'UPSTREAM_REJECTED' }],
    ['kept', { status: 502, error: '连接中断', code: 'UPSTREAM_UNCERTAIN' }],
    ['kept', { status: 400, error: '磁盘已满' }],
    ['kept', { status: 502, error: '中断' }],
  ])('the request is %s after %o', async (outcome, answer) => {
    const canvas = await openCanvas(graphOf([speaker()]), { [media]: answer })
    const isUnknown = 'code' in answer && answer.code === 'UPSTREAM_UNCERTAIN'
    const error = isUnknown ? `${lostOrder}${answer.error}` : answer.error
    expect(await canvas.runner.run('n')).toEqual({ ok: false, error })
    await canvas.runner.run('n')
    const [first, second] = canvas.sent(media)
    expect(first.requestId === second.requestId).toBe(outcome === 'kept')
    expect(second.isOrdered, 'a question never pays').toBe(outcome === 'kept')
  })

  test('an order whose answer nobody heard is asked for as long as somebody works for it', async () => {
    const running = { status: 409, error: '仍在处理' }
    const data = { requestId: 'old', generationStartedAt: 5 }
    const graph = graphOf([speaker({ status: 'running', data })])
    const canvas = await openCanvas(graph, { [media]: [running, running, { asset: { id: 's' } }] })
    expect(await runToEnd(canvas.runner.run('n'))).toEqual({ ok: true })
    expect(canvas.sent(media).map(({ requestId }) => requestId)).toEqual(['old', 'old', 'old'])

    const unclear = { status: 409, error: '连接中断', code: 'UPSTREAM_UNCERTAIN' }
    const late = await openCanvas(graph, { [media]: [running, unclear] })
    expect(await runToEnd(late.runner.run('n'))).toEqual({
      ok: false,
      error: `${lostOrder}连接中断`,
    })
    // Only the user may let go of it.
    expect(late.node().data).toMatchObject({ requestId: 'old', outcomeUnknown: true })
  })

  test('without a model says where to look', async () => {
    const canvas = await openCanvas(graphOf([speaker()]))
    const { runner } = canvas
    speech.modelIds = []
    speech.defaultModelId = ''
    expect(await runner.run('n')).toEqual({ ok: false, error: '请在“模型与服务”中启用语音模型' })
  })
})

test('a picture whose part is selected stays as it was everywhere else', async () => {
  const selection = { id: 's', name: '', assetId: 'm', sourceAssetId: 'p', width: 40, height: 30 }
  const graph = graphOf(
    [
      generator(),
      node('photo', 'image-display', { assetId: 'p' }),
      node('mask', 'mask-editor', { selections: [selection], publishedSelectionId: 's' }),
    ],
    [
      ['photo.output', 'n.source'],
      ['photo.output', 'mask.source'],
      ['mask.mask', 'n.mask'],
    ],
  )
  const assets = '/api/ai-canvases/c/assets'
  const canvas = await openCanvas(graph, { [assets]: { asset: { id: 'whole' } } })
  expect(await canvas.runner.run('n')).toEqual({ ok: true })
  const [form] = canvas.sent(assets)
  expect(await form.get('file').text()).toBe('composeErase')
  expect(canvas.node().assetIds).toEqual(['whole'])
})

test('results for a region are put back into the picture it was cut from', async () => {
  const region = {
    localEditSourceAssetId: 'whole',
    localEditSourceWidth: 100,
    localEditSourceHeight: 100,
    localEditCropX: 10,
    localEditCropY: 20,
    localEditCropWidth: 40,
    localEditCropHeight: 30,
  }
  const picture = node('p', 'image-display', {
    assetId: 'whole',
    cropAssetId: 'crop',
    data: region,
  })
  const graph = graphOf([generator(), picture], [['p.output', 'n.source']])
  const canvas = await openCanvas(graph, {
    '/api/ai-canvases/c/assets': { asset: { id: 'stitched' } },
    '/api/generate': pending,
  })
  const run = canvas.runner.run('n')
  await vi.advanceTimersByTimeAsync(100)
  // Another part is marked before the result comes.
  canvas.session.edit(now =>
    updateNode(now, 'p', item => ({ ...item, data: { ...region, localEditCropX: 50 } })),
  )
  expect(await runToEnd(run)).toEqual({ ok: true })
  const [form] = canvas.sent('/api/generate')
  expect(form.get('referenceFiles').name).toBe('crop.png')
  // Only the region goes through the page, with a pixel around it.
  const [stitched] = canvas.sent('/api/ai-canvases/c/assets')
  expect(await stitched.get('file').text()).toBe('stitchRegion')
  expect([stitched.get('partOf'), stitched.get('place')]).toEqual(['whole', '9,19'])
  expect(canvas.node().assetIds).toEqual(['stitched'])

  // What came in another shape would be squashed.
  const upright = updateNode(graph, 'p', item => ({
    ...item,
    data: { ...region, localEditCropWidth: 30, localEditCropHeight: 40 },
  }))
  const other = await openCanvas(upright)
  expect(await runToEnd(other.runner.run('n'))).toEqual({ ok: true })
  expect(other.node().assetIds).toEqual(['r'])
  expect(other.node().error).toContain('没有放回原图')
})

test('a local-edit node puts a result back where its region was when it was ordered', async () => {
  const framed = (x: number) => ({
    localEditSourceAssetId: 'whole',
    localEditSourceWidth: 100,
    localEditSourceHeight: 100,
    localEditCropX: x,
    localEditCropY: 20,
    localEditCropWidth: 30,
    localEditCropHeight: 40,
  })
  const graph = graphOf(
    [
      generator(),
      node('p', 'image-display', { assetId: 'whole' }),
      node('e', 'image-local-edit', {
        assetId: 'older',
        cropAssetId: 'crop',
        data: { ...framed(10), localEditStitchedSourceAssetId: 'whole' },
      }),
      { ...generator(), id: 'whole-picture' },
      node('shown', 'image-display', { data: { followInput: true } }),
      { ...generator(), id: 'shown-picture' },
      { ...generator(), id: 'alone' },
    ],
    [
      ['p.output', 'e.source'],
      ['e.crop', 'n.source'],
      ['n.images', 'e.edited'],
      ['e.output', 'whole-picture.source'],
      ['e.output', 'shown.image'],
      ['p.output', 'shown.images'],
      ['shown.outputs', 'shown-picture.reference'],
    ],
  )
  const canvas = await openCanvas(graph, { '/api/generate': pending })
  const run = canvas.runner.run('n')
  await vi.advanceTimersByTimeAsync(100)
  const frameOther = (item: DataflowNode) => ({
    ...item,
    cropAssetId: 'other',
    data: { ...item.data, ...framed(60) },
  })
  canvas.session.edit(now => updateNode(now, 'e', frameOther))
  expect(await runToEnd(run)).toEqual({ ok: true })
  const { graph: now } = canvas.session.state.getState()
  const { stitch } = localEditWork(now, canvas.node('e'))
  expect(stitch).toMatchObject({ editedId: 'r', crop: { x: 10, width: 30 } })

  // Whoever takes along the picture into which it is being put has to wait.
  canvas.work.start('e', () => new Promise(end => void setTimeout(end, 5000)))
  const taking = ['whole-picture', 'shown-picture'].map(id => canvas.runner.run(id))
  await vi.advanceTimersByTimeAsync(3000)
  expect(canvas.sent('/api/generate')).toHaveLength(1)
  expect(canvas.session.hasUnsavedChanges(), 'leaving would lose the order').toBe(true)
  const others = ['alone', 'n'].map(id => canvas.runner.run(id))
  await vi.advanceTimersByTimeAsync(500)
  expect(canvas.sent('/api/generate'), 'no other order has to wait').toHaveLength(3)
  for (const other of others) expect(await runToEnd(other)).toEqual({ ok: true })
  for (const run of taking) {
    expect(await run, 'nothing is paid for a picture without its region').toMatchObject({
      ok: false,
      error: expect.stringContaining('还没有拼贴到原图'),
    })
  }
  const removedMeanwhile = async (id: string, change: (graph: Dataflow) => Dataflow) => {
    canvas.work.start('e', () => new Promise(end => void setTimeout(end, 5000)))
    const waiting = canvas.runner.run(id)
    await vi.advanceTimersByTimeAsync(500)
    canvas.session.edit(change)
    await vi.advanceTimersByTimeAsync(5000)
    expect(await waiting, 'nor without the whole picture').toMatchObject({ ok: false })
    expect(canvas.sent('/api/generate')).toHaveLength(3)
  }
  // Its own wire still brings the other picture.
  await removedMeanwhile('shown-picture', graph => ({
    ...graph,
    links: graph.links.filter(({ to }) => to.nodeId !== 'shown' || to.portId !== 'image'),
  }))
  // Until the first region is in its picture the wire brings nothing.
  canvas.session.edit(graph => updateNode(graph, 'e', item => ({ ...item, assetId: undefined })))
  await removedMeanwhile('whole-picture', graph => removeItems(graph, ['e']))

  const other = updateNode(now, 'p', item => ({ ...item, assetId: 'another' }))
  expect(localEditWork(other, nodeOf(other, 'e')).editedIds, 'made of another picture').toEqual([])
})

test('an enlarged picture is sent with its frame, and the server is told where the source lies', async () => {
  const data = { operation: 'outpaint', left: 8, right: 0, top: 0, bottom: 0 }
  const canvas = await openCanvas(graphOf([generator({ referenceAssetIds: ['a', 'b'], data })]))
  expect(await canvas.runner.run('n')).toEqual({ ok: true })
  const [form] = canvas.sent('/api/generate')
  expect(form.getAll('referenceFiles').map(({ name }: File) => name)).toEqual([
    'frame.png',
    'b.png',
  ])
  expect(form.get('canvasNodeMask').name).toBe('mask.png')
  const [{ outpaint }] = canvas.sent('/api/ai-canvases/c/dataflow-results')
  expect(outpaint).toEqual({ sourceAssetId: 'a', left: 8, right: 0, top: 0, bottom: 0 })
})

test('an enlarged picture is lined up as it was ordered, whatever has changed since', async () => {
  const data = { operation: 'outpaint', left: 8, right: 0, top: 0, bottom: 0 }
  const canvas = await openCanvas(graphOf([generator({ referenceAssetIds: ['a'], data })]), {
    '/api/generate': { status: 502, error: '中断' },
  })
  expect((await canvas.runner.run('n')).ok).toBe(false)
  await canvas.session.edit(graph =>
    updateNode(graph, 'n', ({ data, ...rest }) => ({
      ...rest,
      referenceAssetIds: ['b'],
      data: { ...data, left: 0, right: 300, operation: 'auto' },
    })),
  )
  expect(await canvas.runner.run('n')).toEqual({ ok: true })
  const [{ outpaint }] = canvas.sent('/api/ai-canvases/c/dataflow-results')
  expect(outpaint).toEqual({ sourceAssetId: 'a', left: 8, right: 0, top: 0, bottom: 0 })
})
