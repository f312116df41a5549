import { expect, test } from 'vitest'
import { markStale, updateNode } from '../graph/edit'
import { deliverResults } from '../graph/results'
import { beginRun } from '../graph/runs'
import { newNode } from '../nodes/kinds'
import { type LocalEditState, localEditData, withPlacedResults } from '../nodes/local-edit'
import { withData } from '../nodes/node-data'
import { graphOf, node } from '../sample-graph'
import type { AssistantMessage, Dataflow, DataflowNode } from '../types'
import { currentTopic, searchConversation, withPlanState } from './conversation'
import { graphKey, plannedNodes } from './graph-key'
import { marksText, needsAnswer, readableWish, restoreRequests } from './marked-edit'
import { mentionAt } from './mentions'
import { parseWorkflowReply } from './reply'

const user = (id: string, content: string, more: Partial<AssistantMessage> = {}) =>
  ({ id, role: 'user', content, ...more }) as AssistantMessage
const reply = (id: string, content: string, more: Partial<AssistantMessage> = {}) =>
  ({ id, role: 'assistant', content, ...more }) as AssistantMessage

const newTopic = { references: { newTopic: true } }

test('a topic begins with the wish that opened it, not with an answer to a question', () => {
  const messages = [
    user('1', '山'),
    user('2', '海', newTopic),
    reply('3', '哪片海？'),
    user('4', '东海', { ...newTopic, selectedAnswers: { sea: ['东海'] } }),
  ]
  expect(currentTopic(messages).map(({ id }) => id)).toEqual(['2', '3', '4'])
  expect(currentTopic(messages.slice(0, 1))).toHaveLength(1)
})

test('a model is told what became of each step of a plan', () => {
  const steps = [
    { id: 'prepare', label: '设置 2 个节点', status: 'done' },
    { id: 'run-1', label: '海报', status: 'failed' },
    { id: 'run-2', label: '短片', status: 'stopped' },
    { id: 'run-3', label: '配音', status: 'waiting' },
  ] as const
  const told = withPlanState(reply('1', '好', { plan: { title: '海报', steps: [...steps] } }))
  expect(told.content.split('\n')).toEqual([
    '好',
    '计划“海报”的执行情况：',
    '- 设置 2 个节点：已完成',
    '- 海报：失败',
    '- 短片：已提交，结果未知，不要重新生成',
    '- 配音：未执行',
  ])
})

test('a model is told what it has offered, and why a step has failed', () => {
  const questions = [
    {
      id: 'q',
      prompt: '哪种风格？',
      multiple: false,
      options: [{ label: '水彩' }, { label: '线稿' }],
    },
  ]
  expect(withPlanState(reply('1', '先选。', { questions })).content).toBe(
    '先选。\n可选项 · 哪种风格？ 1. 水彩；2. 线稿',
  )
  const step = { id: 'run-1', label: '海报', status: 'failed', reason: '内容违规' } as const
  const { content } = withPlanState(reply('2', '好', { plan: { title: '海报', steps: [step] } }))
  expect(content).toContain('- 海报：失败，原因：内容违规')
})

const mark = { id: 'm', assetId: 'a', x: 4, y: 5, label: '' }
const graph: Dataflow = {
  nodes: [
    {
      ...newNode('image-display', 'n', { x: 0, y: 0 }),
      data: { localImageMarks: JSON.stringify([mark]) },
    },
  ],
  links: [],
}
const withNode = (fields: object): Dataflow => ({
  ...graph,
  nodes: [{ ...graph.nodes[0], ...fields }],
})
const withMark = (fields: object) =>
  withNode({ data: { localImageMarks: JSON.stringify([{ ...mark, ...fields }]) } })

test.each([
  ['another place', withNode({ x: 50, width: 90 }), true],
  ['a conversation', { ...graph, assistant: { messages: [user('1', '山')] } }, true],
  ['the wire style of the beginning', { ...graph, wireStyle: 'bezier' as const }, true],
  ['a look at the other pictures of a card', withNode({ activeIndex: 0 }), true],
  ['another picture on top', withNode({ activeIndex: 1 }), false],
  ['a name that a model gave to a mark', withMark({ label: '碗', autoLabel: true }), true],
  ['a name that was typed', withMark({ label: '碗' }), false],
  ['a request for a mark', withMark({ edit: '换掉' }), false],
  ['another prompt', withNode({ prompt: '山' }), false],
  ['a note', { ...graph, notes: [{ id: 't', x: 0, y: 0, width: 90, text: '' }] }, false],
])('a plan outlives %s: %#', (_name, changed, isSame) => {
  const planned = new Set(['n'])
  expect(graphKey(changed, planned) === graphKey(graph, planned)).toBe(isSame)
})

test('a plan outlives what arrives at cards that it has nothing to do with', () => {
  const base = graphOf(
    [
      node('source', 'image-display', { assetId: '1' }),
      node('edit', 'ai-image-openai', { prompt: '夜晚' }),
      node('other', 'ai-image-openai', { prompt: '海' }),
      node('sheet', 'image-display'),
      node('region', 'image-local-edit'),
    ],
    [
      ['source.output', 'edit.reference'],
      ['other.images', 'sheet.images'],
    ],
  )
  const planned = plannedNodes(base, parseWorkflowReply('{"reply":"好","run":["edit"]}'))
  expect([...planned]).toEqual(['edit', 'source'])

  const ids = { nodeId: 'made', linkId: 'wire' }
  const delivered = (to: string) => deliverResults(base, to, ['2'], ids, 'GPT', 1000)
  const isSame = (graph: Dataflow) => graphKey(graph, planned) === graphKey(base, planned)
  expect(isSame(delivered('other'))).toBe(true)
  // A card that names no model takes up the default one when it runs.
  const run = { requestId: 'r', now: 1000, modelId: 'gpt', modelSeries: 'openai' }
  expect(isSame(beginRun(base, 'other', run, ids))).toBe(true)
  expect(isSame(delivered('edit'))).toBe(false)
  const region = { sourceAssetId: '1', crop: { x: 0, y: 0, width: 9, height: 9 } }
  const stitched = localEditData({ stitchedEditedAssetId: '2', stitchedRectKey: '0,0,9,9' })
  const placed = (item: DataflowNode) => withData(withPlacedResults(item, region, ['2']), stitched)
  expect(isSame(updateNode(base, 'region', placed))).toBe(true)
  const withPicture = updateNode(base, 'source', item => ({ ...item, assetId: '3' }))
  expect(isSame(withPicture)).toBe(false)
  expect(isSame(updateNode(base, 'other', item => ({ ...item, prompt: '湖' })))).toBe(false)
})

test('a plan with a region outlives that it is put into its picture, and no other choice of it', () => {
  const base = graphOf(
    [node('region', 'image-local-edit'), node('film', 'ai-video-minimax', { status: 'ready' })],
    [['region.output', 'film.image']],
  )
  const planned = new Set(['region', 'film'])
  const change = (state: Partial<LocalEditState>, fields: Partial<DataflowNode> = {}) => {
    const changed = updateNode(base, 'region', item => withData(item, localEditData(state), fields))
    return graphKey(markStale(changed, 'region', 'output'), planned)
  }
  const before = graphKey(base, planned)
  expect(change({ stitchedEditedAssetId: '2' }, { assetId: '3', status: 'ready' })).toBe(before)
  expect(change({ variantIndex: 1 })).not.toBe(before)
})

test('a search finds questions with their answers, the newest first', () => {
  const questions = [{ id: 'q', prompt: '哪种风格？', multiple: false, options: [] }]
  const messages = [
    user('1', `${'很长的开头，'.repeat(3)}画一片海`),
    reply('2', '先选一下。', { questions }),
    user('3', '哪种风格？：水彩', { selectedAnswers: { q: ['水彩'] } }),
    reply('4', '画好了。'),
  ]
  const found = (query: string) => searchConversation(messages, query).map(({ id }) => id)
  expect(found('')).toEqual(['1'])
  expect(found('水彩')).toEqual(['2'])
  expect(found('画')).toEqual(['4', '1'])
  expect(searchConversation(messages, '海')[0]).toMatchObject({
    before: '…，很长的开头，画一片',
    hit: '海',
    after: '',
  })
})

test('requests for marks are told to a model and found again', () => {
  const marks = [
    { ...mark, label: '碗', edit: '换成青瓷\n加一道金边' },
    { ...mark, id: 'o', x: 9, edit: '去掉' },
  ]
  const content = `整体亮一点${marksText(marks, 2, { width: 80, height: 60 })}`
  expect(content).toContain('只修改第 2 张图，其他图片仅供参考。原图尺寸为 80×60。')
  expect(content).toContain('标记 1：碗（4,5）换成青瓷')
  expect(readableWish(content)).toBe(
    '整体亮一点\n标记 1：碗　换成青瓷\n加一道金边\n标记 2：此处　去掉',
  )

  const markedEdit = { nodeId: 'n', modelId: '', resolution: '' }
  const messages = [user('1', content, { references: { markedEdit } })]
  const bare = marks.map(({ edit, ...rest }) => ({ ...rest, label: '' }))
  expect(restoreRequests(bare, messages, 'n')).toEqual(marks)
  expect(restoreRequests(bare, messages, 'other')).toEqual(bare)
  const moved = [{ ...bare[0], x: 5 }]
  expect(restoreRequests(moved, messages, 'n')).toEqual(moved)
})

test.each([
  ['换成青瓷', false],
  ['这是什么', true],
  ['去掉它好吗', true],
  ['先别生成', true],
  ['推荐几个风格', true],
])('“%s” has to be read by a model: %s', (text, isNeeded) => {
  expect(needsAnswer(['亮一点', text])).toBe(isNeeded)
})

test.each([
  ['@', { start: 0, query: '' }],
  ['把@茶 罐', { start: 1, query: '茶 罐' }],
  ['mail a@b', undefined],
  ['@茶，再', undefined],
  ['@茶@山', { start: 2, query: '山' }],
  [`@${'长'.repeat(61)}`, undefined],
])('“%s” names something: %o', (text, mention) => {
  expect(mentionAt(text, text.length)).toEqual(mention)
})
