import { expect, test } from 'vitest'
import type { ModelEntry } from '../models/catalog'
import { newId } from '../new-id'
import { graphOf, node } from '../sample-graph'
import type { Dataflow } from '../types'
import { applyWorkflow, tryWorkflow } from './apply'
import { fitReply } from './fit'
import { photoId, watercolour } from './recorded-replies'
import { parseWorkflowReply } from './reply'

const models: ModelEntry[] = [
  { id: 'gpt', label: 'GPT Image 2', series: 'openai', resolutions: ['1K', '2K'] },
  { id: 'h3', label: 'H3', mediaKind: 'video', resolutions: ['5s', '10s'] },
]
const offered = { models, modelDefaults: { image: 'gpt', video: 'h3', speech: 'speech-3' } }
const options = { offered, origin: { x: 0, y: 0 }, newId }

const parse = (answer: object) => parseWorkflowReply(JSON.stringify({ reply: '好', ...answer }))

const old = node('old', 'ai-image-openai', { modelId: 'gone', data: { resolution: '1K' } })

test.each<[object, object, boolean]>([
  [{ modelId: 'gpt', resolution: '2K' }, { modelId: 'gpt', resolution: '2K' }, false],
  [{ modelId: 'gpt image 2', resolution: '2k' }, { modelId: 'gpt', resolution: '2K' }, false],
  [{ modelId: 'dall-e', resolution: '8K' }, { resolution: '2K' }, true],
  [{ kind: 'ai-video-minimax', modelId: 'gpt', resolution: '5S' }, { resolution: '5s' }, true],
  [{ kind: 'ai-tts', modelId: 'tts-1' }, {}, true],
  [{ id: 'old', modelId: 'gone', prompt: '猫' }, { modelId: 'gone', prompt: '猫' }, false],
  [{ id: 'old', modelId: 'dall-e' }, {}, true],
])('%j is brought to what is offered: %j', (entry, expected, isAdjusted) => {
  const reply = parse({ nodes: [{ id: 'n', kind: 'ai-image-openai', ...entry }] })
  const { nodes, adjusted = false } = fitReply(reply, graphOf([old]), offered)
  const { id, kind, ...values } = nodes[0]
  expect(values).toEqual(expected)
  expect(adjusted).toBe(isAdjusted)
})

test('a new card gets a model that takes the pictures wired to it, unless the user has chosen one', () => {
  const editor = { id: 'editor', series: 'qwen', pictures: { least: 1, most: 3 } }
  const painter = { id: 'painter', series: 'flux', pictures: { least: 0, most: 0 } }
  const all = { models: [editor, painter, ...models], modelDefaults: offered.modelDefaults }
  const stack = node('stack', 'image-display', { assetIds: ['a', 'b', 'c', 'd'] })
  const modelFor = (modelId: string, from?: string, chosenId?: string) => {
    const links = from ? [wire(from, 'n.reference')] : []
    const reply = parse({ nodes: [{ id: 'n', kind: 'ai-image-openai', modelId }], links })
    return fitReply(reply, graphOf([old, stack]), all, [chosenId]).nodes[0]
  }
  expect(modelFor('editor')).toMatchObject({ modelId: 'gpt', kind: 'ai-image-openai' })
  expect(modelFor('editor', 'old.output').modelId).toBe('editor')
  expect(modelFor('painter', 'old.output').modelId).toBe('gpt')
  expect(modelFor('painter').modelId).toBe('painter')
  // All pictures of a card go along, or the one that it shows.
  expect(modelFor('editor', 'stack.outputs').modelId).toBe('gpt')
  expect(modelFor('editor', 'stack.output').modelId).toBe('editor')
  expect(modelFor('editor', undefined, 'editor').modelId).toBe('editor')
})

test('a film between two pictures gets a model that takes both', () => {
  const film = { mediaKind: 'video' as const, series: 'video-other' }
  const one = { id: 'one', ...film, pictures: { least: 0, most: 1 } }
  const two = { id: 'two', ...film, pictures: { least: 0, most: 2 } }
  const nodes = [{ id: 'f', kind: 'ai-video-minimax', modelId: 'one' }]
  const links = [wire('old.output', 'f.image'), wire('other.output', 'f.last-frame')]
  const modelOf = (reply: object) =>
    fitReply(parse(reply), graphOf([old]), { models: [one, two], modelDefaults: {} }).nodes[0]
      .modelId
  expect(modelOf({ nodes, links })).toBe('two')
  expect(modelOf({ nodes, links: links.slice(0, 1) })).toBe('one')
})

test('only cards that generate are run', () => {
  const nodes = [
    { id: 'text', kind: 'text-display' },
    { id: 'n', kind: 'ai-image-openai' },
  ]
  const reply = parse({ nodes, run: ['text', 'n', 'old', 'nobody'] })
  expect(fitReply(reply, graphOf([old]), offered).run).toEqual(['n', 'old'])
})

const kindOf = (graph: Dataflow, id: string) => graph.nodes.find(item => item.id === id)?.kind
const wiresOf = (graph: Dataflow) =>
  graph.links
    .map(({ from, to }) => [
      `${kindOf(graph, from.nodeId)}.${from.portId}`,
      `${kindOf(graph, to.nodeId)}.${to.portId}`,
    ])
    .map(ends => ends.join('>'))

const wire = (from: string, to: string) => {
  const end = (text: string) => ({ nodeId: text.split('.')[0], portId: text.split('.')[1] })
  return { from: end(from), to: end(to) }
}
const picture = { id: 'picture', kind: 'ai-image-openai', prompt: '一座雪山' }
const film = { id: 'film', kind: 'ai-video-minimax', prompt: '镜头推近' }
const shown = { id: 'shown', kind: 'image-display' }
const text = { id: 'text', kind: 'text-display', prompt: '早上好' }
const speech = { id: 'speech', kind: 'ai-tts' }

const throughCard = [
  'ai-image-openai.images>image-display.images',
  'image-display.output>ai-video-minimax.image',
]

test.each<[string, object[], object[], string[], string[]]>([
  [
    'a picture goes straight into a film',
    [picture, film],
    [wire('picture.images', 'film.image')],
    ['picture', 'film'],
    throughCard,
  ],
  [
    'the card between them is wired up later',
    [picture, film, shown],
    [wire('picture.images', 'film.image'), wire('picture.images', 'shown.image')],
    ['picture', 'film'],
    throughCard,
  ],
  [
    'pictures go straight into both ends of a film',
    [picture, { ...picture, id: 'end' }, film],
    [wire('picture.images', 'film.image'), wire('end.images', 'film.last-frame')],
    ['picture', 'end', 'film'],
    [...throughCard, throughCard[0], 'image-display.output>ai-video-minimax.last-frame'],
  ],
  [
    'all pictures of a card go into a film',
    [picture, shown, film],
    [wire('picture.images', 'shown.images'), wire('shown.outputs', 'film.image')],
    ['picture', 'film'],
    throughCard,
  ],
  [
    'speech gets a prompt',
    [text, speech],
    [wire('text.output', 'speech.prompt')],
    ['speech'],
    ['text-display.output>ai-tts.text'],
  ],
])('wires are mended when %s', (_, nodes, links, run, expected) => {
  const { graph, isRewired } = applyWorkflow(graphOf([]), parse({ nodes, links, run }), options)
  expect(isRewired).toBe(true)
  const results = /(video|audio)-display/
  expect(wiresOf(graph).filter(ends => !results.test(ends))).toEqual(expected)
})

test('a plan with crops is tried with stand-ins, and the canvas stays as it is', () => {
  const graph = graphOf([node(photoId, 'image-display', { assetId: newId() })])
  const reply = parseWorkflowReply(watercolour)
  expect(tryWorkflow(graph, reply, options).run).toHaveLength(1)
  expect(graph.nodes).toHaveLength(1)
  expect(() => tryWorkflow(graphOf([]), reply, options)).toThrow('裁切素材已失效')
})
