import { describe, expect, test } from 'vitest'
import { inputValues, portValue } from '../flow/values'
import { graphOf, link, node, nodeOf } from '../sample-graph'
import type { Dataflow } from '../types'
import { copyPart, pastePart, pasteShift, withShownContent } from './clipboard'
import { createAssetNode, createDisplayForPort, openToolNode } from './create'
import { markStale, repairGroups } from './edit'
import { groupItems, renameGroup, ungroupItems } from './groups'
import { connect, followInputs, linksOutOf, removeLinks } from './links'
import { addNote } from './notes'
import { removeItems } from './remove'
import { deliverResults, labelImages, reserveResultNode } from './results'
import { splitImage, stackImages } from './stacks'
import { replaceVersion } from './versions'

const ids = { nodeId: 'new', linkId: 'new-link' }
const images = (list: string, fields: object = {}) => ({ assetIds: list.split(''), ...fields })
const hundred = (letter: string, count: number) =>
  Array.from({ length: count }, (_, i) => `${letter}${i}`)

function counter() {
  let n = 0
  return () => `id${++n}`
}

describe('wires', () => {
  const texts = () =>
    graphOf([
      node('a', 'text-display', { prompt: '一' }),
      node('b', 'text-display', { prompt: '二' }),
      node('show', 'text-display'),
      node('ai', 'ai-image-openai', { status: 'ready' }),
    ])
  const wired = () => {
    const first = connect(texts(), link('a.output', 'show.text'))
    const second = connect(first, link('b.output', 'show.text'))
    return connect(second, link('show.output', 'ai.prompt'))
  }

  test('a display follows its wires and keeps what it showed without them', () => {
    const graph = wired()
    expect(portValue(graph, 'show', 'output').text).toBe('一\n二')
    const cut = removeLinks(graph, ['a.output>show.text', 'b.output>show.text'])
    expect(nodeOf(cut, 'show')).toMatchObject({ prompt: '一\n二', data: { followInput: false } })
    expect(portValue(cut, 'show', 'output').text).toBe('一\n二')
    expect(followInputs(cut)).toBe(cut)
  })

  test('a new wire makes the AI nodes behind its target stale, not the target', () => {
    const graph = connect(wired(), link('a.output', 'show.text', { id: 'again' }))
    expect(nodeOf(graph, 'ai').status).toBe('stale')
    const direct = connect(texts(), link('a.output', 'ai.prompt'))
    expect(nodeOf(direct, 'ai').status).toBe('ready')
  })

  test('replacing a wire leaves one', () => {
    const graph = connect(texts(), link('a.output', 'ai.prompt'))
    const replaced = connect(graph, link('b.output', 'ai.prompt'), ['a.output>ai.prompt'])
    expect(replaced.links.map(({ id }) => id)).toEqual(['b.output>ai.prompt'])
  })

  test('a running node is not stale, and a pasted edit reaches only its own output', () => {
    const graph = graphOf(
      [
        node('crop', 'ai-image-openai', { status: 'ready' }),
        node('edit', 'image-local-edit'),
        node('onward', 'ai-image-flux', { status: 'ready' }),
        node('busy', 'ai-chat', { status: 'running' }),
        node('source', 'image-display', images('a')),
      ],
      [
        ['edit.crop', 'crop.source'],
        ['crop.images', 'edit.edited'],
        ['edit.output', 'onward.source'],
        ['edit.output', 'busy.images'],
        ['source.output', 'edit.source'],
      ],
    )
    const status = (changed: Dataflow) => changed.nodes.map(item => item.status)
    expect(status(markStale(graph, 'crop'))).toEqual(['ready', 'idle', 'stale', 'running', 'idle'])
    expect(status(markStale(graph, 'source'))).toEqual([
      'stale',
      'idle',
      'stale',
      'running',
      'idle',
    ])
    const stale = markStale(graph, 'source')
    expect(markStale(stale, 'source')).toBe(stale)
  })
})

describe('results of a run', () => {
  const data = { requestId: 'r', generationStartedAt: 1000, quantity: 3 }
  const run = (held: string[], fields: object = {}) =>
    graphOf(
      [
        node('ai', 'ai-image-openai', { width: 320, status: 'running', data }),
        node('out', 'image-display', { assetIds: held, ...fields }),
      ],
      [['ai.images', 'out.images']],
    )

  test('are added to the node that waits for them', () => {
    const waiting = reserveResultNode(run(['a']), 'ai', ids)
    expect(waiting.nodes).toHaveLength(2)
    expect(nodeOf(waiting, 'out')).toMatchObject({
      status: 'running',
      data: { generationRequestId: 'r', generationStartedAt: 1000, followInput: false },
    })
    const done = deliverResults(waiting, 'ai', ['x', 'y'], ids, ' GPT ', 4500)
    expect(nodeOf(done, 'out')).toMatchObject({
      assetIds: ['a', 'x', 'y'],
      activeIndex: 1,
      status: 'ready',
      data: { generationElapsedMs: 3500 },
    })
    expect(nodeOf(done, 'ai')).toMatchObject({ assetIds: ['x', 'y'], outputRevision: 1 })
    expect(done.imageModelLabels).toEqual({ x: 'GPT', y: 'GPT' })
  })

  test.each<[string, string[], object]>([
    ['that is full', hundred('a', 98), {}],
    [
      'that waits for another request',
      ['a'],
      { status: 'running', data: { generationRequestId: 'other' } },
    ],
  ])('go into a new node beside one %s', (_, held, fields) => {
    const graph = run(held, fields)
    const reserved = nodeOf(reserveResultNode(graph, 'ai', ids), 'new')
    expect(reserved).toMatchObject({ title: '生成结果', status: 'running' })
    const done = deliverResults(graph, 'ai', ['x', 'y', 'z'], ids, '', 0)
    expect(nodeOf(done, 'new').assetIds).toEqual(['x', 'y', 'z'])
    expect(nodeOf(done, 'out').assetIds).toEqual(held)
    expect(done.links.at(-1)).toMatchObject({
      from: { portId: 'images' },
      to: { portId: 'images' },
    })
  })

  test.each([
    ['镜头一', '图像展示', '镜头一'],
    ['镜头一', '生成结果', '镜头一'],
    ['镜头一', '茶山.jpg', '茶山.jpg'],
    ['AI 生图 · Nano Banana', '图像展示', '图像展示'],
  ])('of “%s” on the card “%s” are called “%s”', (maker, title, expected) => {
    const graph = graphOf(
      [
        node('ai', 'ai-image-openai', { title: maker, data }),
        node('out', 'image-display', { title }),
      ],
      [['ai.images', 'out.images']],
    )
    const done = deliverResults(reserveResultNode(graph, 'ai', ids), 'ai', ['x'], ids, '', 0)
    expect(nodeOf(done, 'out').title).toBe(expected)
  })

  test('never land on another card', () => {
    const graph = graphOf([
      node('ai', 'ai-image-openai', { width: 320, data }),
      node('text', 'text-display', { x: 500, y: 100, width: 300 }),
    ])
    const { x, y } = nodeOf(reserveResultNode(graph, 'ai', ids), 'new')
    const isClear = x >= 800 || y + 560 <= 100 || y >= 310
    expect([x >= 440, isClear]).toEqual([true, true])
  })

  test('need room before anything is paid, but always arrive', () => {
    const full = run(hundred('a', 98))
    full.nodes.push(...hundred('n', 298).map(id => node(id, 'text-display')))
    expect(() => reserveResultNode(full, 'ai', ids)).toThrow('画布节点或连线已达上限')
    expect(deliverResults(full, 'ai', ['x', 'y', 'z'], ids, '', 0).nodes).toHaveLength(301)
  })

  test('of speech replace the edit of the old sound', () => {
    const graph = graphOf(
      [
        node('ai', 'ai-tts'),
        node('out', 'audio-display', { assetIds: ['a'], transcript: '旧', audioEdit: {} as never }),
      ],
      [['ai.audio', 'out.audio']],
    )
    const out = nodeOf(deliverResults(graph, 'ai', ['b'], ids, '', 0), 'out')
    expect(out).toMatchObject({ assetIds: ['a', 'b'], activeIndex: 1 })
    expect([out.transcript, out.audioEdit]).toEqual([undefined, undefined])
  })

  test('of a film give on no frame of the older one', () => {
    const graph = graphOf(
      [
        node('ai', 'ai-video-minimax'),
        node('out', 'video-display', { assetIds: ['a'], frameAssetId: 'frame' }),
      ],
      [['ai.video', 'out.video']],
    )
    const made = deliverResults(graph, 'ai', ['b'], ids, '', 0)
    expect(portValue(made, 'out', 'frame').assetIds).toEqual([])
  })

  test('labels of images that are gone are forgotten', () => {
    const graph = graphOf([node('n', 'image-display', images('ab'))], [], {
      imageModelLabels: { a: 'A', gone: 'B' },
    })
    expect(labelImages(graph, ['b'], '字'.repeat(201)).imageModelLabels).toEqual({
      a: 'A',
      b: '字'.repeat(200),
    })
    expect(labelImages(graph, ['b'], ' ')).toBe(graph)
  })
})

describe('stacks', () => {
  const graph = graphOf(
    [
      node('from', 'image-display', images('ab', { activeIndex: 0 })),
      node('onto', 'image-display', images('bc', { imageVersions: [['c', 'c0']] })),
      node('ai', 'ai-image-openai', { status: 'ready' }),
    ],
    [
      ['from.output', 'ai.source'],
      ['from.output', 'onto.image'],
      ['from.outputs', 'ai.reference'],
    ],
    { groups: [{ id: 'g', memberIds: ['from', 'ai'] }] },
  )

  test('two cards become one, and wires keep their image', () => {
    const stacked = stackImages(graph, 'from', 'onto')
    expect(nodeOf(stacked, 'onto')).toMatchObject({
      assetIds: ['b', 'c', 'a'],
      activeIndex: 2,
      imageVersions: [['c', 'c0']],
    })
    expect(stacked.nodes).toHaveLength(2)
    expect(stacked.groups).toEqual([])
    expect(inputValues(stacked, 'ai', 'source')[0].assetIds).toEqual(['a'])
    expect(stacked.links).toHaveLength(2)
    expect(nodeOf(stacked, 'ai').status).toBe('stale')
  })

  test('only pictures are stacked, at most 100', () => {
    expect(stackImages(graph, 'ai', 'onto')).toBe(graph)
    expect(stackImages(graph, 'onto', 'onto')).toBe(graph)
    const full = graphOf([
      node('from', 'image-display', images('x')),
      node('onto', 'image-display', { assetIds: hundred('a', 100) }),
    ])
    expect(stackImages(full, 'from', 'onto')).toBe(full)
  })

  test('an image taken out keeps its wires and versions', () => {
    const stacked = stackImages(graph, 'from', 'onto')
    const split = splitImage(stacked, 'onto', 'new', 2)
    expect(nodeOf(split, 'new')).toMatchObject({ assetIds: ['a'], y: -210, title: '提取的图像' })
    expect(nodeOf(split, 'onto').assetIds).toEqual(['b', 'c'])
    expect(split.links[0]).toMatchObject({ from: { nodeId: 'new' }, pinnedImageAssetId: undefined })
    const versions = splitImage(stacked, 'onto', 'new', 1)
    expect(nodeOf(versions, 'new').imageVersions).toEqual([['c', 'c0']])
    const single = graphOf([node('one', 'image-display', images('a'))])
    expect(splitImage(single, 'one', 'new', 0)).toBe(single)
  })

  test('an expanded image comes out as one', () => {
    const mixed = graphOf([
      node('wide', 'image-expand', { assetId: 'w' }),
      node('onto', 'image-display', images('a')),
    ])
    const split = splitImage(stackImages(mixed, 'wide', 'onto'), 'onto', 'new', 1)
    expect(nodeOf(split, 'new')).toMatchObject({ kind: 'image-expand', title: '扩图结果' })
  })

  test('a new version takes the place of the old one', () => {
    const card = node(
      'n',
      'image-display',
      images('abc', {
        imageVersions: [
          ['b', 'b0'],
          ['gone', 'x'],
        ],
      }),
    )
    expect(replaceVersion(card, card.assetIds ?? [], 1, 'b1')).toMatchObject({
      assetIds: ['a', 'b1', 'c'],
      activeIndex: 1,
      imageVersions: [['b', 'b0', 'b1']],
      outputRevision: 1,
    })
    expect(replaceVersion(card, ['a'], 3, 'x')).toBe(card)
    const full = { ...card, imageVersions: [['b', ...hundred('v', 99)]] }
    expect(() => replaceVersion(full, ['b'], 0, 'new')).toThrow('这张图像已达到 100 个版本')
    expect(replaceVersion(full, ['b'], 0, 'v3').assetIds).toEqual(['v3'])
  })

  test('a crop keeps its frame in a stack and off it again', () => {
    const crop = { assetId: 'b', sourceAssetId: 'b0', x: 1, y: 2, width: 3, height: 4 }
    const cards = graphOf([
      node('from', 'image-display', images('b', { imageCrops: [crop] })),
      node('onto', 'image-display', images('a')),
    ])
    const stacked = stackImages(cards, 'from', 'onto')
    expect(nodeOf(stacked, 'onto').imageCrops).toEqual([crop])
    const split = splitImage(stacked, 'onto', 'new', 1)
    expect(split.nodes.map(({ imageCrops }) => imageCrops)).toEqual([[], [crop]])
  })
})

describe('new nodes', () => {
  const source = graphOf([
    node('text', 'text-display', { prompt: '字' }),
    node('card', 'image-display', images('ab', { activeIndex: 1 })),
    node('film', 'video-display', { assetId: 'v' }),
    node('file', 'file-link'),
  ])

  test('a wire dropped on the stage gets a display', () => {
    const text = createDisplayForPort(
      source,
      { nodeId: 'text', portId: 'output' },
      { x: 2e6, y: 1 },
      ids,
    )
    expect(nodeOf(text, 'new')).toMatchObject({ kind: 'text-display', prompt: '字', x: 1e6 })
    const several = createDisplayForPort(
      source,
      { nodeId: 'card', portId: 'outputs' },
      { x: 0, y: 0 },
      ids,
    )
    expect(several.links[0].to.portId).toBe('images')
    const file = { nodeId: 'file', portId: 'file' }
    expect(createDisplayForPort(source, file, { x: 0, y: 0 }, ids)).toBe(source)
  })

  test('a frame becomes a linked picture that keeps its own image', () => {
    const from = { nodeId: 'film', portId: 'frame' }
    const graph = createAssetNode(source, from, { x: 0, y: 0 }, ids, 'f', 'image/png')
    expect(graph.links[0].to.portId).toBe('image')
    expect(portValue(graph, 'new', 'output').assetIds).toEqual(['f'])
  })

  test('a tool is opened once for each image', () => {
    const opened = openToolNode(source, 'card', 'mask-editor', ids)
    if (!opened) throw new Error('not opened')
    expect(opened.graph.links[0].pinnedImageAssetId).toBe('b')
    expect(nodeOf(opened.graph, 'new').x).toBe(640)
    const again = openToolNode(opened.graph, 'card', 'mask-editor', { nodeId: 'n', linkId: 'l' })
    expect(again).toEqual({ graph: opened.graph, nodeId: 'new' })
    expect(openToolNode(source, 'text', 'mask-editor', ids)).toBeUndefined()
  })
})

describe('copy, paste and delete', () => {
  const running = { requestId: 'r', imageEditJob: '{}', quantity: 2, editSourceId: 'from' }
  const graph = graphOf(
    [
      node('from', 'image-display', images('a')),
      node('ai', 'ai-image-openai', {
        status: 'running',
        assetId: 'x',
        sourceNodeId: 'from',
        data: running,
      }),
      node('out', 'image-display', {
        data: { followInput: true },
        sourceNodeId: 'gone',
        sourceRevision: 1,
      }),
      node('free', 'text-display'),
    ],
    [
      ['from.output', 'ai.source'],
      ['ai.images', 'out.images'],
    ],
    {
      notes: [{ id: 'note', x: 0, y: 0, width: 100, text: '' }],
      groups: [{ id: 'g', memberIds: ['from', 'ai'] }],
    },
  )

  test('a copy has new ids, its own wires and no running work', () => {
    const part = copyPart(graph, ['g', 'note'])
    if (!part) throw new Error('nothing copied')
    const pasted = pastePart(graph, part, { x: 28, y: 28 }, counter())
    const [from, ai] = pasted?.graph.nodes.slice(4) ?? []
    expect(ai).toMatchObject({ status: 'ready', sourceNodeId: from.id, x: 28 })
    expect(ai.data).toEqual({ quantity: 2, editSourceId: from.id })
    expect(pasted?.graph.links[2].from.nodeId).toBe(from.id)
    expect(pasted?.graph.groups?.[1].memberIds).toEqual([from.id, ai.id])
    expect(pasted?.selection).toEqual([pasted?.graph.notes?.[1].id, pasted?.graph.groups?.[1].id])
  })

  test('a copied display keeps its picture when the wire stays behind', () => {
    const part = withShownContent(graph, copyPart(graph, ['out']) as never)
    const pasted = pastePart(graph, part, { x: 0, y: 0 }, () => 'copy')
    const copy = nodeOf(pasted?.graph as Dataflow, 'copy')
    expect(copy).toMatchObject({
      assetIds: ['x'],
      sourceNodeId: undefined,
      sourceRevision: undefined,
    })
  })

  test('a copy has the words of its wire, not those from before', () => {
    const old = { prompt: '旧', data: { followInput: true } }
    const nodes = [
      node('words', 'text-display', { prompt: '新' }),
      node('card', 'text-display', old),
      node('empty', 'text-display'),
      node('waits', 'text-display', old),
      node('ai', 'ai-image-openai', { prompt: '旧' }),
    ]
    const wired = graphOf(nodes, [
      ['words.output', 'card.text'],
      ['empty.output', 'waits.text'],
      ['card.output', 'ai.prompt'],
    ])
    const copiedWords = (...ids: string[]) =>
      withShownContent(wired, copyPart(wired, ids) as never).nodes.map(({ prompt }) => prompt)
    expect(copiedWords('card', 'waits')).toEqual(['新', ''])
    expect(copiedWords('ai')).toEqual(['新'])
    expect(copiedWords('words', 'card')).toEqual(['新', '旧'])
  })

  test('pastes step aside in screen pixels and stay on the canvas', () => {
    const part = copyPart(graph, ['from']) as never
    expect([0, 1, 2].map(n => pasteShift(part, n, 0.5).x)).toEqual([56, 112, 168])
    const edge = graphOf([node('n', 'text-display', { x: 999_990 })])
    expect(pasteShift(copyPart(edge, ['n']) as never, 0, 1)).toEqual({ x: 10, y: 28 })
    expect(copyPart(graph, [])).toBeUndefined()
    const full = graphOf(hundred('n', 300).map(id => node(id, 'text-display')))
    expect(
      pastePart(full, copyPart(full, ['n0']) as never, { x: 0, y: 0 }, counter()),
    ).toBeUndefined()
  })

  test('deleting a member deletes its group, and displays keep their picture', () => {
    expect(linksOutOf(graph, new Set(['from', 'ai']))).toEqual(['ai.images>out.images'])
    const left = removeItems(graph, ['g'])
    expect(left.nodes.map(({ id }) => id)).toEqual(['out', 'free'])
    expect(left.groups).toEqual([])
    expect(left.links).toEqual([])
    expect(portValue(left, 'out', 'output').assetIds).toEqual(['x'])
    expect(removeItems(graph, ['unknown'])).toBe(graph)
  })
})

test('groups merge, dissolve and lose what is gone', () => {
  const graph = graphOf(
    ['a', 'b', 'c'].map(id => node(id, 'text-display')),
    [],
    { groups: [{ id: 'g', memberIds: ['a', 'b'] }] },
  )
  const merged = groupItems(graph, ['g', 'c'], 'h')
  expect(merged.groups).toEqual([{ id: 'h', memberIds: ['a', 'b', 'c'] }])
  const taken = groupItems(graph, ['b', 'c'], 'h')
  expect(taken.groups, 'nothing is in two groups').toEqual([{ id: 'h', memberIds: ['b', 'c'] }])
  expect(groupItems(graph, ['g'], 'h')).toBe(graph)
  expect(groupItems(graph, ['a', 'b'], 'h'), 'a group stays what it is').toBe(graph)
  expect(ungroupItems(merged, ['h'])).toMatchObject({ selection: ['a', 'b', 'c'] })
  expect(renameGroup(graph, 'g', ' 分组 1 ')).toBe(graph)
  expect(renameGroup(graph, 'g', '海报').groups?.[0].title).toBe('海报')
  expect(repairGroups({ ...graph, nodes: graph.nodes.slice(1) }).groups).toEqual([])
  expect(repairGroups(graph)).toBe(graph)
})

test('a note takes over the typography of the last one', () => {
  const first = addNote(graphOf([]), 'a', { x: 114, y: 10.5 }, { fontSize: 20 })
  const { notes } = addNote(first, 'b', { x: 114, y: 10.5 })
  expect(notes?.[0]).toMatchObject({ x: 0, y: 0 })
  expect(notes?.[1]).toMatchObject({ fontSize: 20, width: 228, text: '' })
})
