import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Board } from '../model/board/board'
import type { BoardItem } from '../model/document/board-schema'
import { updateNote } from '../model/graph/notes'
import type { CanvasDocument, Dataflow, DataflowNode } from '../model/types'
import { createCanvasSession } from './create-session'
import { type SentCall, scriptedFetch } from './scripted-fetch'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const view = { x: 0, y: 0, scale: 1 }

/** A server with one canvas that keeps what it is sent, and sorts the keys of its answers. */
function server(stored: Partial<CanvasDocument> = {}) {
  let canvas = {
    id: 'c',
    title: '茶',
    revision: 1,
    state: { items: [], selectedId: null, view, dataflow: { nodes: [], links: [] } },
    ...stored,
  } as unknown as CanvasDocument
  const fails: object[] = []
  const gates: Promise<void>[] = []
  let lost = false

  const { request, calls } = scriptedFetch(async ({ method, body }: SentCall) => {
    await gates.shift()
    const failure = fails.shift()
    if (failure) return failure
    if (method === 'PATCH') {
      if (body.revision !== canvas.revision) return { status: 409, canvas }
      canvas = { ...canvas, revision: canvas.revision + 1, state: sorted(body.state) }
      if (lost) {
        lost = false
        throw new TypeError('Failed to fetch')
      }
    }
    return { canvas, editable: true }
  })
  const session = createCanvasSession({ request })
  return {
    session,
    get: session.state.getState,
    calls,
    request,
    /** The next call waits until the returned function is called. */
    hold() {
      let release = () => {}
      gates.push(new Promise(resolve => (release = resolve)))
      return () => release()
    },
    failNext: (answer: object) => fails.push(answer),
    changeElsewhere: (state: object = {}, fields: Partial<CanvasDocument> = {}) => {
      const changed = { ...canvas.state, ...state }
      canvas = { ...canvas, ...fields, revision: canvas.revision + 1, state: changed }
      return canvas
    },
    /** The next save is stored, but its answer gets lost. */
    loseAnswer: () => {
      lost = true
    },
    saves: () => calls.filter(({ method }) => method === 'PATCH'),
  }
}

function sorted<T>(value: T): T {
  if (Array.isArray(value)) return value.map(sorted) as T
  if (typeof value !== 'object' || value === null) return value
  const entries = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))
  return Object.fromEntries(entries.map(([key, inner]) => [key, sorted(inner)])) as T
}

const note = (id: string) => (graph: Dataflow) => ({
  ...graph,
  notes: [...(graph.notes ?? []), { id, x: 0, y: 0, width: 200, text: id }],
})
const noteIds = (graph?: Dataflow) => graph?.notes?.map(({ id }) => id).join('') ?? ''

async function opened(stored?: Partial<CanvasDocument>) {
  const all = server(stored)
  expect(await all.session.open('c')).toBe(true)
  return all
}

test('a canvas of the old item board is converted and saved once', async () => {
  const items = [
    { id: 'i', assetId: 'a', kind: 'image', x: 0, y: 0, width: 9, height: 9, visible: true },
  ]
  const { session, saves, get } = await opened({ state: { items, selectedId: 'i', view } })
  expect(get().graph.nodes).toMatchObject([{ id: 'i', kind: 'image-display', assetId: 'a' }])
  expect(get().selectedId).toBe('i')
  expect(saves()).toHaveLength(1)
  expect(saves()[0].body.state).toMatchObject({ items, dataflow: { nodes: [{ id: 'i' }] } })
  await session.open('c')
  expect(saves()).toHaveLength(1)
})

test('two quick edits are two saves, the second on top of the first answer', async () => {
  const { session, saves, get } = await opened()
  const results = [session.edit(note('a')), session.edit(note('b'))]
  expect(noteIds(get().graph)).toBe('ab')
  expect(session.hasUnsavedChanges()).toBe(true)
  expect(await Promise.all(results)).toEqual([true, true])
  expect(saves().map(({ body }) => [body.revision, noteIds(body.state.dataflow)])).toEqual([
    [1, 'a'],
    [2, 'ab'],
  ])
  expect(saves()[0].body.replaceDataflow).toBe(true)
  expect(session.hasUnsavedChanges()).toBe(false)
})

test('a save leaves what is shown untouched, though the server sorts the keys', async () => {
  const { session, get } = await opened()
  await session.edit(note('a'))
  const { graph } = get()
  await session.edit(note('b'))
  expect(get().graph.notes?.[0]).toBe(graph.notes?.[0])
})

test('an answer never takes back a newer edit', async () => {
  const { session, hold, get } = await opened()
  const release = hold()
  const first = session.edit(note('a'))
  await vi.advanceTimersByTimeAsync(0)
  const second = session.edit(note('b'))
  release()
  await first
  expect(noteIds(get().graph)).toBe('ab')
  expect(await second).toBe(true)
})

test('the first edit without a canvas creates one, however quickly the next one follows', async () => {
  const { session, calls, get } = server()
  const results = [session.edit(note('a')), session.edit(note('b'))]
  expect(noteIds(get().graph)).toBe('ab')
  expect(await Promise.all(results)).toEqual([true, true])
  expect(calls.map(({ method }) => method)).toEqual(['POST', 'PATCH', 'PATCH'])
  expect(get().canvasId).toBe('c')
})

test('when no canvas can be created the edit stays, and the next try stores it', async () => {
  const { session, failNext, saves, get } = server()
  failNext({ status: 500, error: '磁盘已满' })
  expect(await session.edit(note('a'))).toBe(false)
  expect(get().status).toBe('无法创建画布')
  expect(get().saveError).toEqual({ message: '磁盘已满', conflict: false })
  expect(session.hasUnsavedChanges()).toBe(true)
  failNext({ status: 500 })
  expect(await session.retrySave()).toBe(false)
  expect(await session.edit(note('b'))).toBe(true)
  expect(noteIds(saves()[0].body.state.dataflow)).toBe('ab')
  expect(get().saveError).toBeNull()
})

test('a failed save is sent again with the next one, or when the user asks', async () => {
  const { session, failNext, saves, get } = await opened()
  failNext({ status: 500, error: '磁盘已满' })
  expect(await session.edit(note('a'))).toBe(false)
  expect(get().saveError).toEqual({ message: '磁盘已满', conflict: false })
  expect(await session.edit(graph => graph), 'nothing new, but not stored either').toBe(false)

  session.setBackground('grid')
  await vi.advanceTimersByTimeAsync(0)
  expect(saves().at(-1)?.body.state).toMatchObject({
    background: 'grid',
    dataflow: { notes: [{ id: 'a' }] },
  })
  expect(get().saveError).toBeNull()

  failNext({ status: 500 })
  await session.edit(note('b'))
  expect(get().saveError?.message).toBe('画布保存失败')
  expect(await session.retrySave()).toBe(true)
  expect(session.hasUnsavedChanges()).toBe(false)
})

test('a conflict ends saving and keeps the local graph', async () => {
  const { session, changeElsewhere, saves, get } = await opened()
  changeElsewhere({ dataflow: note('b')({ nodes: [], links: [] }) })
  expect(await session.edit(note('a'))).toBe(false)
  expect(get().saveError).toEqual({
    message: '画布已有新版本，请先复制需要保留的修改，再重新打开',
    conflict: true,
  })
  expect(await session.edit(note('b'))).toBe(false)
  expect(await session.retrySave()).toBe(false)
  await session.adopt(async () => changeElsewhere())
  expect(saves()).toHaveLength(1)
  expect(noteIds(get().graph)).toBe('ab')
  expect(session.hasUnsavedChanges()).toBe(true)
})

const result = { id: 'r', data: { generationElapsedMs: 5, requestId: null } }
const arrive = (graph: Dataflow) => ({ ...graph, nodes: [result as unknown as DataflowNode] })

test.each<[string, object, Partial<CanvasDocument>?]>([
  ['looked somewhere else', { view: { x: 9, y: 9, scale: 2 }, selectedId: 'x' }],
  ['opened and filled in what was missing', { background: 'dots', objects: [] }],
  ['named the canvas', {}, { title: '新名' }],
  [
    'brought in the same result after another time',
    { dataflow: { nodes: [{ id: 'r', data: { generationElapsedMs: 7 } }], links: [] } },
  ],
])('a second window that %s ends no saving', async (_, state, fields) => {
  const { session, changeElsewhere, saves, get } = await opened()
  changeElsewhere(state, fields)
  expect(await session.edit(arrive, { record: false })).toBe(true)
  expect(await session.edit(note('a'))).toBe(true)
  expect(saves().at(-1)?.body).toMatchObject({ revision: 3, title: fields?.title ?? '茶' })
  expect(get().saveError).toBeNull()
})

test('saves whose answers got lost do not conflict with themselves', async () => {
  const { session, loseAnswer, failNext, saves, get } = await opened()
  loseAnswer()
  expect(await session.edit(note('a'))).toBe(false)
  failNext({ status: 500 })
  expect(await session.edit(note('b'))).toBe(false)
  expect(await session.retrySave()).toBe(true)
  expect(noteIds(saves().at(-1)?.body.state.dataflow)).toBe('ab')
  expect(get().saveError).toBeNull()
})

test('a view that cannot be saved is dropped without a word', async () => {
  const { session, changeElsewhere, saves, get } = await opened()
  changeElsewhere({ dataflow: note('b')({ nodes: [], links: [] }) })
  session.setView({ x: 1, y: 0, scale: 1 })
  await vi.advanceTimersByTimeAsync(600)
  expect(saves()).toHaveLength(1)
  expect(get().saveError).toBeNull()
  expect(session.hasUnsavedChanges()).toBe(false)
})

test('thirty steps can be undone; a new edit clears redo; unrecorded edits are no steps', async () => {
  const { session, get } = await opened()
  for (let step = 0; step < 31; step++) session.edit(note(String.fromCharCode(97 + step)))
  session.edit(note('-'), { record: false })
  for (let step = 0; step < 40; step++) session.undo()
  expect(noteIds(get().graph)).toBe('a-')
  session.edit(note('+'), { record: false })
  session.redo()
  expect(noteIds(get().graph)).toBe('ab-+')
  const files = { typing: Symbol(), keepsRedo: true }
  session.edit(note('1'), files)
  session.undo()
  session.edit(note('2'), files)
  session.redo()
  expect(noteIds(get().graph), 'what arrives late takes away no redo').toBe('ab-+21')
  session.undo()
  session.undo()
  session.edit(note('z'))
  expect(get().future).toEqual([])
  session.undo()
  expect(noteIds(get().graph)).toBe('ab-+')
})

test('undo during a run keeps the paid request', async () => {
  const node = {
    id: 'n',
    kind: 'ai-image-openai',
    x: 0,
    y: 0,
    width: 240,
    height: 148,
    collapsed: false,
  }
  const dataflow = { nodes: [node], links: [] } as unknown as Dataflow
  const { session, saves, get } = await opened({
    state: { items: [], selectedId: null, view, dataflow },
  })
  const change = (fields: object) => (graph: Dataflow) => ({
    ...graph,
    nodes: graph.nodes.map(present => ({ ...present, ...fields })),
  })
  session.edit(change({ x: 50 }))
  session.edit(change({ status: 'running', data: { requestId: 'r' } }), { record: false })
  session.undo()
  await vi.advanceTimersByTimeAsync(0)
  const expected = { x: 0, status: 'running', data: { requestId: 'r' } }
  expect(get().graph.nodes[0]).toMatchObject(expected)
  expect(saves().at(-1)?.body.state.dataflow.nodes[0]).toMatchObject(expected)

  const ids = () => get().graph.nodes.map(({ id }) => id)
  const add = (id: string) =>
    session.edit(graph => ({
      ...graph,
      nodes: [...graph.nodes, { ...graph.nodes[0], id, data: {} }],
    }))
  add('idle')
  add('ordered')
  session.edit(change({ data: { requestId: 's' } }), { record: false })
  session.edit(change({ x: 9 }))
  session.undo()
  session.undo()
  expect(ids()).toEqual(['n', 'idle', 'ordered'])
})

test('undo stops at paid cards before it takes back older work', async () => {
  const { session, get } = await opened()
  session.edit(note('a'))
  const maker = { id: 'n', kind: 'ai-image-openai', x: 0, y: 0, width: 240, height: 148 }
  session.edit(graph => ({ ...graph, nodes: [maker as DataflowNode] }))
  const deliver = (graph: Dataflow): Dataflow => ({
    ...graph,
    nodes: graph.nodes.map(node => ({ ...node, assetId: 'p', assetIds: ['p'] })),
  })
  session.edit(deliver, { record: false })
  session.undo()
  expect([noteIds(get().graph), get().graph.nodes.length]).toEqual(['a', 1])
  expect(get().status).toContain('不会随撤销消失')
  session.undo()
  expect([noteIds(get().graph), get().graph.nodes.length]).toEqual(['', 1])
})

test('one press passes all paid cards that stay, and the word about them goes with the next edit', async () => {
  const { session, get } = await opened()
  const maker = { kind: 'ai-image-openai', x: 0, y: 0, width: 240, height: 148 }
  const add = (id: string) => (graph: Dataflow) => ({
    ...graph,
    nodes: [...graph.nodes, { ...maker, id } as DataflowNode],
  })
  session.edit(note('a'))
  session.edit(add('m'))
  session.edit(graph => note('b')(add('n')(graph)))
  const deliver = (graph: Dataflow): Dataflow => ({
    ...graph,
    nodes: graph.nodes.map(node => ({ ...node, assetId: 'p', assetIds: ['p'] })),
  })
  session.edit(deliver, { record: false })
  session.undo()
  expect([noteIds(get().graph), get().graph.nodes.length]).toEqual(['a', 2])
  expect(get().status).toContain('再次撤销')
  session.edit(note('c'))
  expect(get().status).toBe('')
  session.undo()
  session.undo()
  expect([noteIds(get().graph), get().graph.nodes.length]).toEqual(['', 2])
})

test.each([
  ['stops at a run', 'other', 'ready', 'a'],
  ['stops at a run that was refused, as others may have gone out since', 'other', 'error', 'a'],
  ['takes back at once what was done to the card that ran', 'n', 'ready', 'a'],
] as const)('undo %s', async (_, changedId, status, left) => {
  const maker = { kind: 'ai-image-openai', x: 0, y: 0, width: 240, height: 148 }
  const nodes = ['n', 'other'].map(id => ({ ...maker, id }) as DataflowNode)
  const { session, get } = await opened()
  session.edit(graph => ({ ...graph, nodes }))
  session.edit(note('a'))
  const change = (id: string, fields: Partial<DataflowNode>) => (graph: Dataflow) => ({
    ...graph,
    nodes: graph.nodes.map(node => (node.id === id ? { ...node, ...fields } : node)),
  })
  if (changedId === 'n') session.edit(change('n', { x: 9 }))
  session.edit(change('n', { status }), { record: false, ranId: 'n' })
  session.undo()
  expect([noteIds(get().graph), get().graph.nodes[0].x]).toEqual([left, 0])
  expect(get().status.length > 0).toBe(changedId === 'other')
})

test('words typed in one visit of a field are one step, whatever comes in between', async () => {
  const { session, get } = await opened()
  session.edit(note('a'))
  const write = (text: string, typing: symbol) =>
    session.edit(graph => updateNote(graph, 'a', { text }), { typing })
  const text = () => get().graph.notes?.[0].text
  const [first, second] = [Symbol(), Symbol()]
  write('山', first)
  session.edit(note('result'), { record: false })
  write('山水', first)
  write('山水画', second)
  session.undo()
  expect(text()).toBe('山水')
  session.undo()
  expect(text()).toBe('a')
  session.redo()
  expect([text(), noteIds(get().graph)]).toEqual(['山水', 'aresult'])

  write('海', first)
  session.edit(note('b'))
  write('海浪', first)
  session.undo()
  expect([text(), noteIds(get().graph)], 'another step came in between').toEqual(['海', 'aresultb'])
})

test('a canvas that was left and opened again stores nothing of the first visit', async () => {
  const { session, hold, calls, request } = await opened()
  const release = hold()
  const last = session.edit(note('a'))
  session.leave()
  const next = createCanvasSession({ request })
  const opening = next.open('c')
  await vi.advanceTimersByTimeAsync(0)
  expect(calls.at(-1)?.method, 'the save under way comes first').toBe('PATCH')
  release()
  expect(await last).toBe(true)
  await opening
  expect(noteIds(next.state.getState().graph)).toBe('a')

  expect(await session.edit(note('late'))).toBe(false)
  expect(await next.edit(note('b'))).toBe(true)
})

test('a file on its way counts as unsaved', async () => {
  const { session } = await opened()
  let arrive = () => {}
  const upload = session.countUnsaved(new Promise<void>(resolve => (arrive = resolve)))
  expect(session.hasUnsavedChanges()).toBe(true)
  arrive()
  await upload
  expect(session.hasUnsavedChanges()).toBe(false)
})

test('the view is saved once it rests, or when the page is left', async () => {
  const { session, saves } = await opened()
  session.setView({ x: 1, y: 0, scale: 1 })
  await vi.advanceTimersByTimeAsync(400)
  session.setView({ x: 2, y: 0, scale: 1 })
  await vi.advanceTimersByTimeAsync(400)
  expect(saves()).toHaveLength(0)
  expect(session.hasUnsavedChanges()).toBe(false)
  await vi.advanceTimersByTimeAsync(200)
  expect(saves().map(({ body }) => body.state.view.x)).toEqual([2])
  session.setView({ x: 3, y: 0, scale: 1 })
  session.leave()
  await vi.advanceTimersByTimeAsync(600)
  expect(saves().map(({ body }) => body.state.view.x)).toEqual([2, 3])
})

test('what the server changed by itself is taken over beside newer local edits', async () => {
  const { session, changeElsewhere, saves, get } = await opened()
  const item = { id: 'result' }
  const adopting = session.adopt(async () => {
    const canvas = changeElsewhere()
    return { ...canvas, state: { ...canvas.state, items: [item] } }
  })
  const edited = session.edit(note('a'))
  await adopting
  expect(noteIds(get().graph)).toBe('a')
  expect(await edited).toBe(true)
  expect(saves()[0].body).toMatchObject({ revision: 2, state: { items: [item] } })
})

test('a read-only canvas refuses edits, a missing one says so', async () => {
  const { session, failNext, saves, get } = server()
  failNext({ canvas: server().changeElsewhere(), editable: false })
  await session.open('c')
  expect(await session.edit(note('a'))).toBe(false)
  session.setBackground('grid')
  expect(saves()).toEqual([])

  failNext({ status: 404, error: '画布不存在' })
  expect(await session.open('x')).toBe(false)
  expect(get().status).toBe('画布不存在')
})

test('changes of the older board go on top of what the server has placed there meanwhile', async () => {
  const { session, get, saves, failNext, changeElsewhere } = await opened()
  const layer = (id: string) => ({ id }) as BoardItem
  failNext({ status: 500 })
  const add = (board: Board) => ({ ...board, title: '瓶', items: [...board.items, layer('own')] })
  expect(await session.editBoard(add, note('a'))).toBe(false)
  await session.adopt(async () => {
    const canvas = changeElsewhere()
    return { ...canvas, state: { ...canvas.state, items: [{ id: 'result' }] } }
  })
  const both = [{ id: 'result' }, { id: 'own' }]
  expect(get().board.items).toEqual(both)
  expect(await session.retrySave()).toBe(true)
  expect(saves()[1].body).toMatchObject({ title: '瓶', state: { items: both } })
  expect(noteIds(get().graph)).toBe('a')
  await session.edit(note('b'))
  expect(saves()[2].body.state.items).toEqual(both)
})
