import { expect, test } from 'vitest'
import { graphOf, link, node, nodeOf } from '../sample-graph'
import type { Dataflow, DataflowNode } from '../types'
import { updateNode } from './edit'
import { groupItems } from './groups'
import { removeLinks } from './links'
import { updateNote } from './notes'
import { removeItems } from './remove'
import { beginRun, finishRun } from './runs'
import { splitImage, stackImages } from './stacks'
import { withChange } from './steps'

type Change = (graph: Dataflow) => Dataflow

const all =
  (...changes: Change[]): Change =>
  graph =>
    changes.reduce((changed, change) => change(changed), graph)
const set =
  (id: string, fields: Partial<DataflowNode>): Change =>
  graph =>
    updateNode(graph, id, item => ({ ...item, ...fields, data: { ...item.data, ...fields.data } }))
const add =
  (...nodes: DataflowNode[]): Change =>
  graph => ({ ...graph, nodes: [...graph.nodes, ...nodes] })
const wire =
  (from: string, to: string): Change =>
  graph => ({ ...graph, links: [...graph.links, link(from, to)] })
const remove =
  (...ids: string[]): Change =>
  graph =>
    removeItems(graph, ids)

const ids = { nodeId: 'sheet', linkId: 'new' }
const begin: Change = graph => beginRun(graph, 'ai', { requestId: 'r', now: 1 }, ids)
const finish: Change = graph =>
  finishRun(graph, 'ai', { assetIds: ['paid'], modelLabel: '模型', prompt: '', now: 2 }, ids)

const ai = node('ai', 'ai-image-openai')
const card = (id: string, ...assetIds: string[]) =>
  node(id, 'image-display', { assetId: assetIds[0], assetIds, activeIndex: 0, status: 'ready' })

/** What stands where, in few words. */
function told(graph: Dataflow): string {
  const nodes = graph.nodes.map(({ id, prompt, assetIds, status, messages }) => {
    const held = [...(assetIds ?? []), ...(messages ?? []).map(({ content }) => content)].join('+')
    const parts = [prompt && `“${prompt}”`, held && `[${held}]`, status === 'running' && '…']
    return id + parts.filter(Boolean).join('')
  })
  const links = graph.links.map(({ from, to }) => `${from.nodeId}>${to.nodeId}`)
  const notes = (graph.notes ?? []).map(({ id, text }) => `${id}:${text}`)
  const groups = (graph.groups ?? []).map(({ id, memberIds }) => `${id}(${memberIds})`)
  return [...nodes, ...links, ...notes, ...groups].join(' ')
}

interface Case {
  start: Dataflow
  step: Change
  /** What came since, and was no step. */
  since?: Change
  undone: string
  /** What came between undo and redo. */
  between?: Change
  redone: string
}

const note = { id: 'note', x: 0, y: 0, width: 200, text: '旧' }

test.each<[string, Case]>([
  [
    'a paid picture stays, and the words typed before it go and come back',
    {
      start: graphOf([ai]),
      step: set('ai', { prompt: '山' }),
      since: all(begin, finish),
      undone: 'ai[paid] sheet[paid] ai>sheet',
      redone: 'ai“山”[paid] sheet[paid] ai>sheet',
    },
  ],
  [
    'words that were taken back during a run come back after its picture',
    {
      start: graphOf([ai]),
      step: set('ai', { prompt: '山' }),
      since: begin,
      undone: 'ai… sheet… ai>sheet',
      between: finish,
      redone: 'ai“山”[paid] sheet[paid] ai>sheet',
    },
  ],
  [
    'a card that runs is not taken away, nor what its order is made of',
    {
      start: graphOf([]),
      step: all(
        add(node('text', 'text-display'), ai, card('other')),
        wire('text.output', 'ai.prompt'),
      ),
      since: begin,
      undone: 'text ai… sheet… text>ai ai>sheet',
      between: finish,
      redone: 'text ai[paid] other sheet[paid] text>ai ai>sheet',
    },
  ],
  [
    'a deletion takes an unfinished order away with all that it was made of, again and again',
    {
      start: begin(graphOf([card('a', 'x'), ai], [['a.output', 'ai.source']])),
      step: remove('a', 'ai', 'sheet'),
      undone: 'a[x] ai… sheet… a>ai ai>sheet',
      redone: '',
    },
  ],
  [
    'a sound whose transcript is ordered is not taken away',
    {
      start: graphOf([]),
      step: add(node('sound', 'audio-display')),
      since: set('sound', { data: { transcriptOrder: '{}' } }),
      undone: 'sound',
      redone: 'sound',
    },
  ],
  [
    'a chat keeps what was said in it',
    {
      start: graphOf([]),
      step: add(node('chat', 'ai-chat')),
      since: set('chat', { messages: [{ id: 'm', role: 'assistant', content: '好' }] }),
      undone: 'chat[好]',
      redone: 'chat[好]',
    },
  ],
  [
    'a card that only shows its input goes, whatever has arrived there',
    {
      start: graphOf([card('a', 'x')]),
      step: all(add(node('b', 'image-display')), wire('a.output', 'b.image')),
      since: set('b', { assetIds: ['x'], data: { followInput: true } }),
      undone: 'a[x]',
      redone: 'a[x] b[x] a>b',
    },
  ],
  [
    'a deleted card comes back between its neighbours, with its wires',
    {
      start: graphOf([card('a', 'x'), card('b', 'y'), ai], [['b.output', 'ai.source']]),
      step: remove('b'),
      since: all(begin, finish),
      undone: 'a[x] b[y] ai[paid] sheet[paid] ai>sheet b>ai',
      redone: 'a[x] ai[paid] sheet[paid] ai>sheet',
    },
  ],
  [
    'a wire does not come back without its end',
    {
      start: graphOf([card('a', 'x'), card('b', 'y')], [['a.output', 'b.image']]),
      step: graph => removeLinks(graph, ['a.output>b.image']),
      since: remove('a'),
      undone: 'b[y]',
      redone: 'b[y]',
    },
  ],
  [
    'a card whose results were delivered elsewhere while it was away no longer waits',
    {
      start: begin(graphOf([ai])),
      step: remove('sheet'),
      since: graph =>
        finishRun(
          graph,
          'ai',
          { assetIds: ['paid'], modelLabel: '', prompt: '', now: 2 },
          { nodeId: 'second', linkId: 'l' },
        ),
      undone: 'ai[paid] second[paid] sheet ai>second ai>sheet',
      redone: 'ai[paid] second[paid] ai>second',
    },
  ],
  [
    'stacked pictures part again, and a result that came on top stays',
    {
      start: graphOf([card('a', 'x'), card('b', 'y')]),
      step: graph => stackImages(graph, 'b', 'a'),
      since: set('a', { assetIds: ['x', 'y', 'paid'], activeIndex: 2 }),
      undone: 'a[x+paid] b[y]',
      redone: 'a[x+y+paid]',
    },
  ],
  [
    'a picture taken off its stack goes back to its place',
    {
      start: graphOf([card('a', 'x', 'y', 'z')]),
      step: graph => splitImage(graph, 'a', 'b', 1),
      since: set('a', { assetIds: ['x', 'z', 'paid'] }),
      undone: 'a[x+y+z+paid]',
      redone: 'a[x+z+paid] b[y]',
    },
  ],
  [
    'groups and notes',
    {
      start: graphOf([card('a'), card('b')], [], { notes: [note] }),
      step: all(
        graph => groupItems(graph, ['a', 'b'], 'group'),
        graph => updateNote(graph, 'note', { text: '新' }),
      ),
      since: all(add(card('c')), graph => ({
        ...graph,
        groups: [...(graph.groups ?? []), { id: 'layers', memberIds: ['b', 'c'] }],
      })),
      undone: 'a b c note:旧 layers(b,c)',
      redone: 'a b c note:新 group(a,b) layers(b,c)',
    },
  ],
  [
    'a note that was emptied and went by itself',
    {
      start: graphOf([], [], { notes: [note] }),
      step: graph => updateNote(graph, 'note', { text: '' }),
      since: remove('note'),
      undone: 'note:旧',
      redone: '',
    },
  ],
])('%s', (_, { start, step, since = graph => graph, undone, between = graph => graph, redone }) => {
  const after = step(start)
  const now = since(after)
  const earlier = withChange(now, { before: after, after: start })
  expect(told(earlier)).toBe(undone)
  const later = withChange(between(earlier), { before: earlier, after: now })
  expect(told(later)).toBe(redone)
})

test('a card keeps its draft, its request and how its last run ended', () => {
  const start = graphOf([set('ai', { status: 'ready' })(graphOf([ai])).nodes[0]])
  const after = set('ai', { prompt: '山', status: 'stale', data: { quantity: 2 } })(start)
  const back = (since: Partial<DataflowNode>) =>
    nodeOf(withChange(set('ai', since)(after), { before: after, after: start }), 'ai')
  expect(back({})).toMatchObject({ status: 'ready' })
  expect(back({ data: { eraseDraft: '{}' } }).data).toMatchObject({ eraseDraft: '{}' })
  const running = { status: 'running', data: { requestId: 'r' } } as const
  expect(back(running)).toMatchObject(running)
  const refused = { status: 'error', error: '内容不合规', data: { requestId: null } } as const
  expect(back(refused)).toMatchObject(refused)
  expect(back(running).data?.quantity).toBeUndefined()
})

test('the frame of a film does not come back onto a newer one', () => {
  const film = { assetIds: ['a', 'b'], activeIndex: 1, frameAssetId: 'of b' }
  const start = graphOf([node('film', 'video-display', film)])
  const turned = set('film', { activeIndex: 0, frameAssetId: undefined })(start)
  const step = { before: turned, after: start }
  expect(nodeOf(withChange(turned, step), 'film')).toMatchObject(film)
  const now = set('film', { assetIds: ['a', 'b', 'paid'], activeIndex: 2 })(turned)
  const undone = nodeOf(withChange(now, step), 'film')
  expect(undone).toMatchObject({ activeIndex: 2, frameAssetId: undefined })
})

test('the conversation is no step, and names of models come back with their pictures', () => {
  const start = graphOf([card('a', 'x')], [], { imageModelLabels: { x: '模型' } })
  const after = removeItems(start, ['a'])
  const assistant = { messages: [{ id: 'm', role: 'user' as const, content: '' }] }
  const now = { ...after, assistant, imageModelLabels: { y: '别的' } }
  expect(withChange(now, { before: after, after: start })).toMatchObject({
    assistant,
    imageModelLabels: { x: '模型', y: '别的' },
  })
})

test('a step of which nothing is left changes nothing', () => {
  const start = graphOf([])
  const after = add(ai)(start)
  const now = all(begin, finish)(after)
  expect(withChange(now, { before: after, after: start })).toBe(now)
})
