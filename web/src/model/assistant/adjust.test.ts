import { describe, expect, test } from 'vitest'
import type { ModelEntry } from '../models/catalog'
import { graphOf, node } from '../sample-graph'
import type { AssistantMessage, AssistantReferences } from '../types'
import { adjustEdit, forceModel, markedEditPlan } from './adjust'
import { parseWorkflowReply, type WorkflowReply } from './reply'

const models: ModelEntry[] = [
  { id: 'gpt', series: 'openai', resolutions: ['1K'] },
  { id: 'nano', series: 'nano-banana', resolutions: ['1K', '2K'] },
  { id: 'h3', mediaKind: 'video' },
]
const graph = graphOf([
  node('first', 'image-display', { assetId: '1' }),
  node('marked', 'image-display', { assetIds: ['2', '3'], activeIndex: 1 }),
  node('made', 'ai-image-openai', { assetId: '4', modelId: 'gpt', title: '白底' }),
  node('text', 'text-display', { prompt: '字' }),
])

const reply = (members: object) => parseWorkflowReply(JSON.stringify({ reply: '好', ...members }))
const edit = (members: object = {}) =>
  reply({ nodes: [{ id: 'n', kind: 'ai-image-openai' }], run: ['n'], ...members })
const link = (from: string, to: string) => {
  const [a, b] = [from.split('.'), to.split('.')]
  return { from: { nodeId: a[0], portId: a[1] }, to: { nodeId: b[0], portId: b[1] } }
}
const linksOf = ({ links }: WorkflowReply) =>
  links.map(({ from, to }) => `${from.nodeId}.${from.portId}>${to.nodeId}.${to.portId}`)

describe('a marked edit', () => {
  const markedEdit = { nodeId: 'marked', modelId: 'nano', resolution: '2K' }
  const references = {
    markedEdit,
    activeOnly: true,
    selectedNodeIds: ['made', 'text', 'first'],
    assetIds: ['1', '3', '4'],
  }

  test('works on the attached pictures in their order, with the chosen model', () => {
    const planned = markedEditPlan('n', '标记 1：改成红色', 'gpt', models)
    const wrong = [link('text.output', 'n.prompt'), link('first.output', 'n.source')]
    const adjusted = adjustEdit({ ...planned, links: wrong }, graph, references, '', models)
    expect(adjusted.nodes).toMatchObject([
      { kind: 'ai-image-nano-banana', modelId: 'nano', resolution: '2K', title: '标记改图' },
    ])
    expect(linksOf(adjusted)).toEqual([
      'text.output>n.prompt',
      'first.output>n.reference',
      'marked.output>n.reference',
      'made.images>n.reference',
    ])
  })

  test('orders with no more pictures than were attached', () => {
    const ids = [...'abcdefghi']
    const cards = graphOf(ids.map(id => node(id, 'image-display', { assetId: id })))
    const beside = {
      markedEdit: { ...markedEdit, nodeId: 'i' },
      selectedNodeIds: ids,
      assetIds: [...'iabcdefg'],
    }
    const { links } = adjustEdit(edit(), cards, beside, '', models)
    expect(links.map(({ from }) => from.nodeId)).toEqual(beside.assetIds)
  })

  test('needs a model that is offered and a request that fits', () => {
    const lost = { ...references, markedEdit: { ...markedEdit, modelId: 'gone' } }
    expect(() => adjustEdit(edit(), graph, lost, '', models)).toThrow('标记改图模型不可用')
    expect(() => markedEditPlan('n', '改', 'h3', models)).toThrow(
      '请先在“模型与服务”中启用支持改图的模型',
    )
    expect(() => markedEditPlan('n', '改'.repeat(7001), 'gpt', models)).toThrow('最多 7000 字')
  })
})

test.each<[string, string, WorkflowReply, AssistantReferences, string[]]>([
  [
    'gets the one picture that it forgot',
    '背景换成海边',
    edit(),
    {},
    ['marked.output>n.reference'],
  ],
  ['gets nothing when something new is asked for', '画一只猫', edit(), {}, []],
  [
    'gets nothing when a new picture is to have something added',
    '画一张新年海报，加上“新年快乐”',
    edit(),
    {},
    [],
  ],
  [
    'gets nothing when the model draws it in a shape of its own',
    '新年海报，加上“新年快乐”',
    edit({ nodes: [{ id: 'n', kind: 'ai-image-openai', prompt: '海报', aspectRatio: '3:4' }] }),
    {},
    [],
  ],
  [
    'gets its picture in another shape, too',
    '做成海报，加上标题，16:9',
    edit({ nodes: [{ id: 'n', kind: 'ai-image-openai', aspectRatio: '16:9' }] }),
    {},
    ['marked.output>n.reference'],
  ],
  ['gets nothing when two pictures were meant', '换成海边', edit(), { assetIds: ['1', '3'] }, []],
  [
    'does not get its source twice',
    '换成海边',
    edit({ links: [link('marked.output', 'n.source')] }),
    {},
    ['marked.output>n.source'],
  ],
  [
    'goes on from what was made of it',
    '再亮一点，加上灯',
    edit(),
    { otherNodeIds: ['made'], assetIds: ['3', '4'] },
    ['made.images>n.reference'],
  ],
  [
    'does not go on from one that is called what it is to become',
    '换成白底',
    edit(),
    { otherNodeIds: ['made'], assetIds: ['3', '4'] },
    ['marked.output>n.reference'],
  ],
  [
    'goes on from what was made last, though another one is called what it is to become',
    '换成白底',
    edit(),
    { otherNodeIds: ['made', 'first'], assetIds: ['3', '4', '1'] },
    ['first.output>n.reference'],
  ],
])('an edit %s', (_, text, answer, more, expected) => {
  const references = { activeOnly: true, selectedNodeIds: ['marked'], assetIds: ['3'], ...more }
  expect(linksOf(adjustEdit(answer, graph, references, text, models))).toEqual(expected)
})

test('what was made last is changed on, though the wish holds its name', () => {
  const [wish, result] = ['marked', 'made'].map(id => ({ references: { selectedNodeIds: [id] } }))
  const messages = [
    { id: 'a', role: 'user', ...wish },
    { id: 'b', role: 'assistant', nodeIds: ['made'], ...result },
  ] as AssistantMessage[]
  const said = { ...graph, assistant: { messages } }
  const meant = { ...wish.references, otherNodeIds: ['made'], assetIds: ['3', '4'] }
  const linksWith = (hasSelected: boolean) =>
    linksOf(adjustEdit(edit(), said, { ...meant, hasSelected }, '去掉阴影，仍为白底', models))
  expect(linksWith(false)).toEqual(['made.images>n.reference'])
  expect(linksWith(true)).toEqual(['marked.output>n.reference'])
})

describe('a model chosen for the turn', () => {
  test('holds for all new nodes of its medium', () => {
    const nodes = [
      { id: 'n', kind: 'ai-image-openai', modelId: 'gpt' },
      { id: 'v', kind: 'ai-video-minimax' },
      { id: 'made', kind: 'ai-image-openai', title: '旧' },
    ]
    expect(forceModel(reply({ nodes }), graph, 'image', 'nano', models).nodes).toEqual([
      { id: 'n', kind: 'ai-image-nano-banana', modelId: 'nano' },
      nodes[1],
      nodes[2],
    ])
  })

  test.each([
    ['指定的生图模型不可用，请重新选择。', edit(), 'image', 'h3'],
    ['指定的视频模型不可用，请重新选择。', edit(), 'video', 'gpt'],
    ['已有节点的模型与指定模型不同，请新建生图节点。', reply({ run: ['made'] }), 'image', 'nano'],
  ] as const)('%s', (message, answer, media, modelId) => {
    expect(() => forceModel(answer, graph, media, modelId, models)).toThrow(message)
  })
})
