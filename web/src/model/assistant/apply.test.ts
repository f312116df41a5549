import { describe, expect, test } from 'vitest'
import { dataflowFault } from '../document/schema'
import { runPrompt } from '../flow/run-inputs'
import type { ModelEntry } from '../models/catalog'
import { newId } from '../new-id'
import { graphOf, node, nodeOf } from '../sample-graph'
import type { Dataflow, DataflowNode } from '../types'
import { applyWorkflow } from './apply'
import { groupId, noteId, otherId, photoId, poster, seaside, tidied } from './recorded-replies'
import { parseWorkflowReply } from './reply'

const models: ModelEntry[] = [
  { id: 'seedream-5', series: 'seedream', resolutions: ['1K', '4K'], defaultResolution: '4K' },
  { id: 'gpt-image-2', series: 'openai', resolutions: ['1K', '2K'], defaultResolution: '1K' },
  { id: 'h3', mediaKind: 'video' },
  { id: 'hidden', series: 'openai', canvasFeatured: false },
]
const offered = { models, modelDefaults: { image: 'seedream-5', speech: 'speech-2' } }
const options = { offered, origin: { x: 100, y: 200 }, newId }

const apply = (graph: Dataflow, answer: string | object) => {
  const text = typeof answer === 'string' ? answer : JSON.stringify({ reply: '好', ...answer })
  const applied = applyWorkflow(graph, parseWorkflowReply(text), options)
  expect(dataflowFault(applied.graph)).toBeUndefined()
  return applied
}
const titled = (graph: Dataflow, title: string): DataflowNode =>
  graph.nodes.find(item => item.title === title) ?? nodeOf(graph, title)

const empty = graphOf([])
const photo = (fields: Partial<DataflowNode> = {}) =>
  node(photoId, 'image-display', {
    assetId: newId(),
    data: { sourceWidth: 2000, sourceHeight: 1000, followInput: false },
    ...fields,
  })

describe('recorded replies', () => {
  test('a poster and a film of it', () => {
    const { graph, run, created } = apply(empty, poster)
    const [made, shown, film] = ['海报', '海报结果', '短片'].map(title => titled(graph, title))
    expect(run).toEqual([made.id, film.id])
    expect(made).toMatchObject({
      modelId: 'gpt-image-2',
      status: 'idle',
      data: { aspectRatio: '3:4', resolution: '2K', quantity: 2 },
    })
    // The picture has a card already, the film gets one.
    expect(created).toHaveLength(5)
    expect(graph.nodes.at(-1)).toMatchObject({ kind: 'video-display', x: film.x + 440, y: film.y })
    expect(graph.links).toHaveLength(4)
    expect(shown.data?.followInput).toBe(true)
    expect(film.status).toBe('idle')
  })

  test('an edit without a model takes the default one', () => {
    const { graph, run } = apply(graphOf([photo()]), seaside)
    expect(nodeOf(graph, run[0])).toMatchObject({
      kind: 'ai-image-seedream',
      title: 'AI 生图 · Seedream',
      modelId: 'seedream-5',
      data: { resolution: '4K', modelSeries: 'seedream' },
    })
  })

  test('tidying up', () => {
    const before = graphOf([photo(), node(otherId, 'text-display')], [], {
      notes: [{ id: noteId, x: 0, y: 0, width: 100, text: '旧' }],
      groups: [{ id: groupId, memberIds: [otherId, noteId] }],
    })
    const { graph, run, created } = apply(before, tidied)
    expect([run, created]).toEqual([[], []])
    expect(graph.nodes).toMatchObject([{ id: photoId, title: '主图', x: 50, y: 60 }])
    expect(graph.notes).toMatchObject([{ text: '待定稿', width: 200 }])
    expect(graph.groups).toMatchObject([
      { title: '定稿', memberIds: [photoId, graph.notes?.[0].id] },
    ])
    expect(graph.wireStyle).toBe('rounded')
  })
})

const entry = (id: string, kind = 'ai-image-openai', fields = {}) => ({
  id,
  kind,
  prompt: '山',
  ...fields,
})
const link = (from: string, to: string) => {
  const end = (port: string) => ({ nodeId: port.split('.')[0], portId: port.split('.')[1] })
  return { from: end(from), to: end(to) }
}

describe('places', () => {
  test('three new nodes stand in a row, the fourth below, and all of them below what is there', () => {
    const nodes = ['a', 'b', 'c', 'd'].map(id => entry(id, 'text-display', { title: id }))
    const places = (graph: Dataflow) =>
      ['a', 'b', 'c', 'd'].map(id => [titled(graph, id).x, titled(graph, id).y])
    const row = [
      [100, 200],
      [1140, 200],
      [2180, 200],
    ]
    expect(places(apply(empty, { nodes }).graph)).toEqual([...row, [100, 760]])

    const taken = graphOf([node(otherId, 'text-display', { x: 1000, y: 250 })])
    expect(places(apply(taken, { nodes }).graph)).toEqual([
      [100, 564],
      [1140, 564],
      [2180, 564],
      [100, 1124],
    ])
  })

  test('cards that the plan puts close together make room for their results', () => {
    const nodes = [0, 1, 2, 3].map(at =>
      entry(`n${at}`, 'ai-image-openai', { position: { x: at * 640, y: 0 } }),
    )
    const act = graphOf([photo({ y: -400 }), node(otherId, 'text-display', { x: 3000, y: 100 })])
    const { graph, run } = apply(act, { nodes, run: nodes.map(({ id }) => id) })
    const cards = run.map(id => nodeOf(graph, id))
    const results = graph.nodes.filter(({ title }) => title === '生成结果')
    // All of them are below what lay in their way, in one row.
    expect(new Set([...cards, ...results].map(({ y }) => y)).size).toBe(1)
    expect(cards[0].y).toBeGreaterThan(100)
    expect(results.map(({ x }, at) => x - cards[at].x)).toEqual([440, 440, 440, 440])
    expect(cards[1].x).toBeGreaterThan(results[0].x + results[0].width)
  })

  test('an edit and its result stand beside their picture, where there is room', () => {
    const reply = {
      nodes: [entry('edit')],
      links: [link(`${photoId}.output`, 'edit.reference')],
      run: ['edit'],
    }
    const beside = apply(graphOf([photo()]), reply)
    const edit = nodeOf(beside.graph, beside.run[0])
    // The picture is 560 wide as it is shown.
    expect([edit.x, edit.y]).toEqual([680, 0])
    expect(beside.graph.nodes.at(-1)).toMatchObject({ kind: 'image-display', x: 1120, y: 0 })

    const blocked = graphOf([photo(), node(otherId, 'text-display', { x: 1300, y: 100 })])
    const moved = apply(blocked, reply)
    expect(nodeOf(moved.graph, moved.run[0]).y).not.toBe(0)
    const placeAt = (y: number) => {
      const nodes = [entry('edit', 'ai-image-openai', { position: { x: 5, y } })]
      const { graph, run } = apply(blocked, { ...reply, nodes })
      return nodeOf(graph, run[0])
    }
    expect(placeAt(1000)).toMatchObject({ x: 5, y: 1000 })
    expect(placeAt(6).y, 'below the photo that lies there').toBeGreaterThan(280)
  })

  test('each of several edits keeps the room for its result', () => {
    const photos = [photo(), photo({ id: otherId, x: 632 }), photo({ id: noteId, x: 1264 })]
    const nodes = ['first', 'second'].map(id => entry(id))
    const links = nodes.map(({ id }, at) => link(`${photos[at].id}.output`, `${id}.reference`))
    const { graph, run } = apply(graphOf(photos), { nodes, links, run: ['first', 'second'] })
    const beside = run.map(id => nodeOf(graph, id)).map(({ x, y }) => ({ x: x + 440, y }))
    expect(graph.nodes.slice(-2).map(({ x, y }) => ({ x, y }))).toEqual(beside)
  })
})

describe('present nodes', () => {
  const made = (fields: Partial<DataflowNode> = {}) =>
    node(photoId, 'ai-image-openai', {
      modelId: 'gpt-image-2',
      prompt: '山',
      assetId: newId(),
      status: 'ready',
      data: { resolution: '2K' },
      ...fields,
    })
  const change = (fields: object, before = made()) =>
    nodeOf(
      apply(graphOf([before]), { nodes: [{ id: photoId, kind: before.kind, ...fields }] }).graph,
      photoId,
    )

  test('become outdated when they would make something else', () => {
    expect(change({ prompt: '海' }).status).toBe('stale')
    expect(change({ prompt: '山' }).status).toBe('ready')
    expect(change({ quantity: 2 }, made({ assetId: undefined })).status).toBe('idle')
  })

  test('keep a model that is no longer offered while they are only moved', () => {
    const hidden = made({ modelId: 'hidden' })
    expect(change({ title: '新', position: { x: 1, y: 2 } }, hidden)).toMatchObject({
      modelId: 'hidden',
      status: 'ready',
      x: 1,
    })
    expect(() => change({ prompt: '海' }, hidden)).toThrow('工作流使用了不可用的模型')
  })

  test('take another model with its kind and a resolution that it has', () => {
    expect(change({ modelId: 'seedream-5' })).toMatchObject({
      kind: 'ai-image-seedream',
      data: { resolution: '1K' },
    })
  })

  test('written text stands before what is wired in', () => {
    const text = node(photoId, 'text-display', { prompt: '旧', data: { followInput: true } })
    expect(change({ prompt: '新' }, text)).toMatchObject({
      prompt: '新',
      data: { followInput: false },
    })
  })
})

describe('what a card orders', () => {
  const long = '山'.repeat(900)
  const text = node(otherId, 'text-display', { prompt: '白天' })
  const card = node(photoId, 'ai-image-openai', { modelId: 'gpt-image-2', prompt: long })
  const wire = link(`${otherId}.output`, `${photoId}.prompt`)
  const alone = graphOf([text, card])
  const wired = graphOf([text, card], [{ id: newId(), ...wire }])
  const newCard = (prompt: string) => ({
    nodes: [entry('n', 'ai-image-openai', { prompt })],
    links: [link(`${otherId}.output`, 'n.prompt')],
    run: ['n'],
  })
  const write = (prompt: string, ...others: object[]) => ({
    nodes: [{ id: photoId, kind: 'ai-image-openai', prompt }, ...others],
    run: [photoId],
  })
  const rewrite = (prompt: string) => ({ id: otherId, kind: 'text-display', prompt })

  test.each<[string, Dataflow, object, string, number]>([
    ['both texts of a new card', alone, newCard('一只猫'), '一只猫\n白天', 0],
    ['a text that is written twice once', alone, newCard('白天'), '白天', 1],
    ['the new words of a present card alone', wired, write('夜晚'), '夜晚', 0],
    ['the wired text when only old words are repeated', wired, write(long), '白天', 1],
    ['what the plan has changed on both sides', wired, write('猫', rewrite('夜晚')), '猫\n夜晚', 0],
  ])('%s', (_, before, reply, ordered, wires) => {
    const { graph, run } = apply(before, reply)
    expect(runPrompt(graph, nodeOf(graph, run[0]))).toBe(ordered)
    expect(graph.links.filter(({ to }) => to.portId === 'prompt')).toHaveLength(wires)
  })
})

test('links that are there are not doubled, and wired references join a node’s own', () => {
  const own = node(otherId, 'ai-image-openai', {
    referenceAssetIds: [newId()],
    modelId: 'gpt-image-2',
  })
  const before = graphOf([photo(), own])
  const links = [link(`${photoId}.output`, `${otherId}.reference`)]
  const once = apply(before, { links: [...links, ...links] }).graph
  expect(once.links).toHaveLength(1)
  expect(nodeOf(once, otherId).data?.imageMode).toBe('append')
  expect(apply(once, { links }).graph.links).toEqual(once.links)
})

describe('refused as a whole', () => {
  const running = photo({ status: 'running' })
  const upstream = node(otherId, 'ai-image-openai', { title: '底图', prompt: '山' })
  const chain = graphOf(
    [photo({ assetId: undefined, data: {} }), upstream],
    [{ id: newId(), ...link(`${otherId}.images`, `${photoId}.images`) }],
  )
  const edit = { nodes: [entry('n')], links: [link(`${photoId}.output`, 'n.reference')] }
  const note = { action: 'upsert', id: 'n', text: '', x: 0, y: 0, width: 100 }
  const full = graphOf(Array.from({ length: 300 }, () => node(newId(), 'text-display')))

  test.each<[string, Dataflow, object]>([
    ['画布操作包含重复删除项', graphOf([photo()]), { deleteNodes: [photoId, photoId] }],
    [
      '同一节点不能同时修改和删除',
      graphOf([photo()]),
      { nodes: [entry(photoId, 'image-display')], deleteNodes: [photoId] },
    ],
    ['要删除的画布内容已不存在', empty, { deleteLinks: [photoId] }],
    ['已有任务等待完成，请在节点中查询结果', graphOf([running]), { deleteNodes: [photoId] }],
    ['工作流包含重复节点', empty, { nodes: [entry('n'), entry('n')] }],
    ['此类节点由专用编辑器创建，AI 不能创建', empty, { nodes: [entry('n', 'mask-editor')] }],
    [
      '节点正在运行或类型已改变，请完成后重试',
      graphOf([running]),
      { nodes: [entry(photoId, 'image-display')] },
    ],
    ['节点正在运行或类型已改变，请完成后重试', graphOf([photo()]), { nodes: [entry(photoId)] }],
    [
      '工作流使用了不可用的模型，请在“模型与服务”中检查',
      empty,
      { nodes: [entry('n', 'ai-image-openai', { modelId: 'hidden' })] },
    ],
    [
      '工作流的分辨率不受当前模型支持',
      empty,
      { nodes: [entry('n', 'ai-image-openai', { resolution: '8K' })] },
    ],
    ['画布备注包含重复操作', empty, { notes: [note, note] }],
    ['要删除的备注已不存在', empty, { notes: [{ action: 'delete', id: noteId }] }],
    ['新备注 ID 无效', empty, { notes: [{ ...note, id: 'n'.repeat(81) }] }],
    ['要删除的分组已不存在', empty, { groups: [{ action: 'delete', id: groupId }] }],
    [
      '分组需要至少两个有效的节点或备注',
      graphOf([photo()]),
      { groups: [{ action: 'upsert', id: 'g', memberIds: [photoId, 'nobody'] }] },
    ],
    [
      '工作流连线无效：端口类型不匹配',
      graphOf([node(photoId, 'audio-display')]),
      { nodes: [entry('n')], links: [link(`${photoId}.output`, 'n.source')] },
    ],
    ['工作流不能重复执行同一节点', empty, { nodes: [entry('n')], run: ['n', 'n'] }],
    ['工作流只能执行生图、视频和语音节点', graphOf([photo()]), { run: [photoId] }],
    [
      '已有任务等待完成，请在节点中查询结果',
      graphOf([node(photoId, 'ai-tts', { prompt: '早', data: { requestId: otherId } })]),
      { run: [photoId] },
    ],
    [
      '「旁白」上次可能已经扣费，如需再做，请在该节点点“重新生成”',
      graphOf([
        node(photoId, 'ai-tts', {
          title: '旁白',
          prompt: '早',
          data: { requestId: otherId, outcomeUnknown: true },
        }),
      ]),
      { run: [photoId] },
    ],
    [
      '工作流缺少提示词，请补充具体要求',
      empty,
      { nodes: [entry('n', 'ai-tts', { prompt: ' ' })], run: ['n'] },
    ],
    ['请先完成上游生成节点「底图」', chain, { ...edit, run: ['n'] }],
    ['画布节点或连线已达到数量上限', full, { nodes: [entry('n')] }],
    ['新增节点超出画布范围', graphOf([photo({ x: 999_900 })]), { ...edit, run: ['n'] }],
  ])('%s', (message, graph, reply) => {
    const before = structuredClone(graph)
    expect(() => apply(graph, reply)).toThrow(message)
    expect(graph).toEqual(before)
  })

  test('but not when the node before runs first, or has finished', () => {
    expect(apply(chain, { ...edit, run: [otherId, 'n'] }).run).toHaveLength(2)
    const finished = { ...chain, nodes: [chain.nodes[0], { ...upstream, assetId: newId() }] }
    expect(apply(finished, { ...edit, run: ['n'] }).run).toHaveLength(1)
  })
})
