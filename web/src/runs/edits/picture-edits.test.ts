import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { closedLayout } from '../../model/edits/expand-layout'
import { type ExpandTask, type ImageEditTask, nothingSelected } from '../../model/edits/tasks'
import { updateNode } from '../../model/graph/edit'
import { createEditResultNode } from '../../model/graph/edit-results'
import { createExpandNode } from '../../model/graph/expansions'
import { busyState } from '../../model/nodes/run-state'
import { graphOf, node } from '../../model/sample-graph'
import type { CanvasDocument, Dataflow, DataflowNode, Id } from '../../model/types'
import { createCanvasSession } from '../../store/create-session'
import { createModelCatalog } from '../../store/model-catalog'
import { scriptedFetch } from '../../store/scripted-fetch'
import { createRunningWork } from '../running-work'
import type { EditTools } from './forms'
import { createPictureEdits } from './picture-edits'

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }))
afterEach(() => void vi.useRealTimers())

const id = (digit: number): Id => `${String(digit).repeat(8)}-0000-4000-8000-000000000000`
const [canvasId, source, picture, mask, request] = [1, 2, 3, 4, 5].map(id)
const model = {
  id: 'gpt-image-2',
  label: 'GPT Image 2',
  providerId: '',
  providerProtocol: 'openai-v1-images-generations',
  upstreamModelId: '',
  defaultResolution: '2K',
  description: '',
  resolutions: ['2K'],
}
const task: ImageEditTask = {
  mode: 'erase',
  requestId: request,
  canvasId,
  assetId: picture,
  maskAssetId: mask,
  description: '移除茶盏',
  startedAt: 1,
  model,
  width: 800,
  height: 600,
  selection: nothingSelected,
  annotations: [],
  featherPercent: 5,
}
const photo = node(source, 'image-display', { assetId: picture, assetIds: [picture] })
const done = { state: 'completed', deliveredCount: 1, generation: { id: 'g', status: 'completed' } }
const pending = { status: 202, state: 'pending' }

const delivered = { assets: [{ id: id(7) }] }

async function openCanvas(
  graph: Dataflow,
  generation: object = done,
  recovered: object = done,
  deliveries: object[] = [],
) {
  let canvas = {
    id: canvasId,
    title: '',
    revision: 1,
    state: { items: [], selectedId: null, view: { x: 0, y: 0, scale: 1 }, dataflow: graph },
  } as unknown as CanvasDocument
  const failSaves: object[] = []
  const { request: send, calls } = scriptedFetch(({ method, url, body }) => {
    if (url === '/api/generate') return generation
    if (url === '/api/generate/recover') return recovered
    if (url.endsWith('/dataflow-results')) return deliveries.shift() ?? delivered
    if (url.endsWith('/assets') && method === 'POST') return { asset: { id: id(8) } }
    if (url.includes('/assets/')) return new Response(url)
    if (method === 'PATCH') {
      const failure = failSaves.shift()
      if (failure) return failure
      canvas = { ...canvas, revision: canvas.revision + 1, state: body.state }
    }
    return { canvas, editable: true }
  })
  const session = createCanvasSession({ request: send })
  await session.open(canvasId)
  calls.length = 0
  const drawn: string[] = []
  /** Whether the page asked before it was left while something was drawn. */
  const asked: boolean[] = []
  const pixels = {
    workOnPicture: async (job: string) => {
      drawn.push(job)
      asked.push(session.hasUnsavedChanges())
      return new Blob([job])
    },
    measure: async () => ({ width: 40, height: 30 }),
    buildOutpaintFrame: async () => ({ image: new Blob(), mask: new Blob(), aspectRatio: '3:2' }),
  } as unknown as EditTools['pixels']
  const work = createRunningWork(session)
  const catalog = createModelCatalog(send)
  const edits = createPictureEdits({
    session,
    work,
    catalog,
    request: send,
    isEditable: () => true,
    reveal: () => {},
    pixels,
  })
  return {
    edits,
    catalog,
    drawn,
    asked,
    failSaves,
    session,
    results: () => session.state.getState().graph.nodes.filter(item => item.id !== source),
    result: () => session.state.getState().graph.nodes.at(-1) as DataflowNode,
    sent: () =>
      calls.map(({ method, url }) => (method === 'PATCH' ? 'save' : url.split('/').at(-1))),
    form: () => calls.find(({ url }) => url === '/api/generate')?.body as FormData,
    upload: () =>
      calls.find(({ url, method }) => method === 'POST' && url.endsWith('/assets'))
        ?.body as FormData,
    frames: () =>
      calls.filter(({ url }) => url.endsWith('/dataflow-results')).map(({ body }) => body.outpaint),
  }
}
const rest = () => vi.advanceTimersByTimeAsync(20_000)

test('an edit is stored, ordered once and joined with its source', async () => {
  const canvas = await openCanvas(graphOf([photo]), pending)
  expect(await canvas.edits.start(source, task)).toBe(true)
  expect(canvas.result()).toMatchObject({ title: '擦除结果', status: 'running' })
  await rest()
  expect(canvas.sent()).toEqual([
    'save',
    picture,
    mask,
    'generate',
    'recover',
    'dataflow-results',
    picture,
    id(7),
    mask,
    'assets',
    'save',
  ])
  const form = canvas.form()
  const [image] = form.getAll('referenceFiles') as File[]
  expect([image.name, (form.get('canvasNodeMask') as File).name]).toEqual([
    'source.png',
    'mask.png',
  ])
  expect(['clientRequestId', 'resolution', 'aspectRatio'].map(key => form.get(key))).toEqual([
    request,
    '2K',
    '800:600',
  ])
  expect(canvas.drawn).toEqual(['makeNativeMask', 'composeErase'])
  expect(canvas.result()).toMatchObject({ assetId: id(8), status: 'ready' })
})

test('of a large photo only the part with the selection is read and sent again', async () => {
  const canvas = await openCanvas(graphOf([photo]))
  const part = { x: 400, y: 100, width: 40, height: 30 }
  await canvas.edits.start(source, { ...task, part })
  await rest()
  const shown = '?part=400%2C100%2C40%2C30%2C800%2C600'
  const after = [picture + shown, id(7), mask + shown, 'assets', 'save']
  expect(canvas.sent().slice(-after.length)).toEqual(after)
  const upload = canvas.upload()
  expect([upload.get('partOf'), upload.get('place')]).toEqual([picture, '400,100'])
  expect(canvas.result()).toMatchObject({ assetId: id(8), status: 'ready' })
})

test('undo stops at an edit, under way or done, and leaves the photo that was added before it', async () => {
  for (const wait of [0, 20_000]) {
    const { edits, session, result } = await openCanvas(graphOf([]), pending)
    await session.edit(() => graphOf([photo]))
    await edits.start(source, task)
    await vi.advanceTimersByTimeAsync(wait)
    session.undo()
    expect(session.state.getState().graph.nodes).toHaveLength(2)
    expect(session.state.getState().status).toContain('不会随撤销消失')
    await rest()
    expect(result()).toMatchObject({ assetId: id(8), status: 'ready' })
  }
})

test('an order that is being put together would be lost with the page, one that was placed is not', async () => {
  const canvas = await openCanvas(graphOf([photo]), pending, pending)
  await canvas.edits.start(source, task)
  await vi.advanceTimersByTimeAsync(10)
  expect(canvas.asked).toEqual([true])
  expect(canvas.sent()).toContain('generate')
  expect(canvas.session.hasUnsavedChanges()).toBe(false)
  canvas.edits.control(canvas.result().id, 'stop')
})

test('an edit that comes back in another shape stays as it came, and says so', async () => {
  const canvas = await openCanvas(graphOf([photo]))
  await canvas.edits.start(source, { ...task, height: 800 })
  await rest()
  const data = { sourceWidth: 40, sourceHeight: 30 }
  expect(canvas.result()).toMatchObject({ assetId: id(7), status: 'ready', data })
  expect(canvas.result().error).toContain('没有放回原图')
})

describe('an enlargement', () => {
  const expansion: ExpandTask = {
    ...{ mode: 'expand', requestId: request, canvasId, assetId: picture, description: '' },
    ...{ startedAt: 1, targetWidth: 1600, targetHeight: 600, model },
    layout: { ...closedLayout, margins: { left: 0, right: 800, top: 0, bottom: 0 } },
  }
  const framed = createExpandNode(graphOf([photo]), source, { nodeId: id(6), linkId: id(9) })
  const sized = { ...delivered, width: 1600, height: 600 }

  test('fills its frame, on the node that was framed', async () => {
    const canvas = await openCanvas(framed, pending, done, [sized])
    await canvas.session.edit(graph => ({ ...graph, wireStyle: 'rounded' }))
    expect(await canvas.edits.start(id(6), expansion)).toBe(true)
    await rest()
    canvas.session.undo()
    const { graph } = canvas.session.state.getState()
    expect(graph.wireStyle, 'an undo stops at it').toBe('rounded')
    const mode = 'adopt'
    expect(canvas.frames()).toMatchObject([{ sourceAssetId: picture, right: 800, mode }])
    expect(canvas.results()).toMatchObject([
      { id: id(6), status: 'ready', assetId: id(7), data: { sourceWidth: 1600 } },
    ])
    expect(canvas.result().error).toBeUndefined()
  })

  test('of another shape comes as the model made it, and says so', async () => {
    const refusal = { status: 409, error: '模型返回的画幅无法对齐原图，请重新生成' }
    const canvas = await openCanvas(framed, done, done, [refusal, { ...sized, width: 900 }])
    await canvas.edits.start(id(6), expansion)
    await rest()
    expect(canvas.frames().map(({ mode }) => mode)).toEqual(['adopt', 'adopt-raw'])
    expect(canvas.result()).toMatchObject({ status: 'ready', data: { sourceWidth: 900 } })
    expect(canvas.result().error).toContain('画幅与扩展范围不一致')
  })

  test('that an older version has ordered is only asked for', async () => {
    const data = { expandTask: JSON.stringify(expansion) }
    const older = updateNode(framed, id(6), item => ({ ...item, data }))
    const canvas = await openCanvas(older, done, done, [sized])
    canvas.edits.resume()
    await rest()
    expect(canvas.sent()).toContain('recover')
    expect(canvas.sent()).not.toContain('generate')
    expect(canvas.result()).toMatchObject({ status: 'ready', data: { expandTask: null } })
  })
})

test.each<[string, string, object, object]>([
  ['refused', 'no', { status: 400, error: '拒绝' }, { status: 404 }],
  ['failed', 'no', { generation: { id: 'g', status: 'failed' } }, done],
  ['cut off', 'ordered', { status: 502, error: '中断' }, done],
])('whether somebody may work for an order that was %s: %s', async (_, state, ...answers) => {
  const canvas = await openCanvas(graphOf([photo]), ...answers)
  await canvas.edits.start(source, task)
  await rest()
  expect(canvas.result().status).toBe('error')
  expect(busyState(canvas.result(), false)).toBe(state)
})

test('without its task in the canvas nothing is ordered', async () => {
  const canvas = await openCanvas(graphOf([photo]))
  canvas.failSaves.push({ status: 500, error: '磁盘已满' })
  expect(await canvas.edits.start(source, task)).toBe(false)
  await rest()
  expect(canvas.sent()).not.toContain('generate')
  expect(canvas.results(), 'no card that waits for nothing').toEqual([])
  await expect(canvas.edits.start(id(9), task)).rejects.toThrow('原图已移除')
})

describe('an order from before', () => {
  const waiting = createEditResultNode(graphOf([photo]), source, task, {
    nodeId: id(6),
    linkId: id(9),
  })

  test('is only asked for', async () => {
    const canvas = await openCanvas(waiting)
    canvas.edits.resume()
    canvas.edits.resume()
    await rest()
    expect(canvas.sent().filter(name => name === 'recover')).toHaveLength(1)
    expect(canvas.sent()).not.toContain('generate')
    expect(canvas.result()).toMatchObject({ status: 'ready', assetId: id(8) })
  })

  test('can be left, asked for and placed again on a card of its own', async () => {
    const canvas = await openCanvas(waiting, pending, pending)
    canvas.edits.resume()
    await rest()
    await canvas.edits.control(id(6), 'stop')
    expect(canvas.result()).toMatchObject({ status: 'queued' })
    const before = canvas.sent().length
    await rest()
    expect(canvas.sent().slice(before), 'nobody asks any more').not.toContain('recover')

    await canvas.edits.control(id(6), 'query')
    expect(canvas.result()).toMatchObject({ status: 'running' })
    expect(canvas.sent()).not.toContain('generate')
    await canvas.edits.control(id(6), 'again')
    await rest()
    expect(canvas.sent().filter(name => name === 'generate')).toHaveLength(1)
    expect(canvas.results()).toHaveLength(2)
    expect(canvas.form().get('clientRequestId')).not.toBe(request)
  })

  test('is placed again as the service of today takes it', async () => {
    const canvas = await openCanvas(waiting)
    const moved = { ...model, providerProtocol: 'apimart-v1-async-image' }
    canvas.catalog.state.setState({ models: [moved] })
    await canvas.edits.control(id(6), 'again')
    await rest()
    expect(canvas.form().has('canvasNodeMask')).toBe(false)
    expect(canvas.drawn).toContain('drawVeil')
  })

  test('is not placed again where nobody makes such edits any more', async () => {
    const layers = { ...task, mode: 'layers' as const }
    const ids = { nodeId: id(6), linkId: id(9) }
    const canvas = await openCanvas(createEditResultNode(graphOf([photo]), source, layers, ids))
    await canvas.edits.control(id(6), 'again')
    await rest()
    expect(canvas.sent()).toEqual([])
  })

  test('on a copy of the canvas belongs to the first one', async () => {
    const foreign = createEditResultNode(
      graphOf([photo]),
      source,
      { ...task, canvasId: id(9) },
      { nodeId: id(6), linkId: id(9) },
    )
    const canvas = await openCanvas(foreign)
    canvas.edits.resume()
    await canvas.edits.control(id(6), 'query')
    expect(canvas.sent()).toEqual([])
    expect(canvas.session.state.getState().status).toBe('无法继续任务')
  })
})
