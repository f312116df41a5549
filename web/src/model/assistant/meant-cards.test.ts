import { expect, test } from 'vitest'
import { graphOf, node } from '../sample-graph'
import type { AssistantMessage, Dataflow, Id } from '../types'
import { chooseReferences, lastResults, namedPictures, namedTexts, topicTexts } from './meant-cards'

const say =
  (role: 'user' | 'assistant') =>
  (content: string, more: object = {}) =>
    ({ id: content, role, content, ...more }) as AssistantMessage
const [user, reply] = [say('user'), say('assistant')]

/** The graph after a wish, with these cards selected, has made those. */
function withResults(graph: Dataflow, selectedNodeIds: Id[], nodeIds: Id[]): Dataflow {
  const made = reply('好', { nodeIds, references: { selectedNodeIds: nodeIds } })
  const { references } = chooseReferences(graph, '画', { selection: new Set(selectedNodeIds) })
  return { ...graph, assistant: { messages: [user('画', { references }), made] } }
}

const cards = graphOf([
  node('a', 'image-display', { assetIds: ['1', '2'], activeIndex: 1 }),
  node('b', 'image-display', { assetId: '3' }),
])

test.each([
  ['画一只猫', [], false, ''],
  ['右边的图里是什么', [], false, '23'],
  ['右边的图里是什么', ['b'], false, '3'],
  ['对比这两版', ['a'], false, '21'],
  ['和画布上另一张对比', ['a'], false, '213'],
  ['和画布上另一张对比', ['a'], true, '21'],
])('“%s” with %j selected (by hand: %s) brings %s', (text, selected, isExplicit, expected) => {
  const pointed = { selection: new Set(selected), explicit: isExplicit ? selected : null }
  const { references } = chooseReferences(cards, text, pointed)
  expect(references.assetIds.join('')).toBe(expected)
})

test('what the user speaks of goes along beside any number of selected pictures', () => {
  const ids = [...'abcdefghijkl']
  const titled = (id: string) => node(id, 'image-display', { assetId: id, title: `镜头 ${id}` })
  const selected = ids.slice(0, 10)
  const graph = withResults(graphOf(ids.map(titled)), selected, ['k'])
  const pointed = { selection: new Set(selected), added: ['j'] }
  const { references } = chooseReferences(graph, '像镜头 l 那样画成油画', pointed)
  expect(references.assetIds.join('')).toBe('abcdejkl')

  // Without the marked one nothing could be sent.
  const added = ids.slice(1, 9)
  const marked = chooseReferences(graph, '换成红色', {
    selection: new Set('a'),
    added,
    markedId: 'a',
  })
  expect(marked.references.assetIds.join('')).toBe('abcdefgh')
})

test('cards that the words name go along, the newest of those named alike', () => {
  const shot = (id: string, title: string) => node(id, 'image-display', { assetId: id, title })
  const graph = graphOf([
    shot('1', '镜头 1'),
    shot('12', '镜头 12'),
    node('maker', 'ai-image-openai', { assetId: '1', title: '镜头 1' }),
    shot('night', '镜头 1 · 夜晚'),
    shot('plain', '图像展示'),
    node('failed', 'image-display', { title: '镜头 1 · 清晨' }),
    node('script', 'text-display', { title: '剧本', prompt: '第一幕' }),
  ])
  const wish = '把镜头 1 按剧本重画，图像展示不动'
  expect([namedPictures(graph, wish), namedTexts(graph, wish)]).toEqual([['night'], ['script']])
  expect(namedPictures(graph, '镜头 12 和镜头 1 · 夜晚')).toEqual(['night', '12'])
  const made = withResults(graph, ['plain'], ['1', '12'])
  const assetsFor = (explicit: string[] | null) =>
    chooseReferences(made, '像镜头 1 那样', { selection: new Set(['plain']), explicit }).references
      .assetIds
  expect(assetsFor(null)).toEqual(['plain', '1', '12', 'night'])
  expect(assetsFor(['plain', '1'])).toEqual(['1', 'plain'])
})

test('what was made last is known until the user selects another picture', () => {
  const cards = [
    node('photo', 'image-display', { assetId: '1' }),
    node('other', 'image-display', { assetId: '2' }),
    node('script', 'text-display', { prompt: '第一幕' }),
    node('night', 'image-display', { assetId: '3' }),
    node('summary', 'text-display', { prompt: '提要' }),
    node('list', 'text-display', { prompt: '茶盏', title: '清单' }),
  ]
  const made = { nodeIds: ['night', 'summary'], references: { selectedNodeIds: ['night'] } }
  const messages = [
    user('换成夜晚', { references: { selectedNodeIds: ['photo', 'script'] } }),
    reply('好'),
    reply('已完成 1 个任务', made),
    user('好看吗？', { references: { selectedNodeIds: ['photo'] } }),
    reply('好看'),
  ]
  const said = (...more: AssistantMessage[]) => ({
    ...graphOf(cards),
    assistant: { messages: [...messages, ...more] },
  })
  const last = (selectedNodeIds: Id[], addedNodeIds: Id[] = [], hasSelected = false) =>
    lastResults(said(), { selectedNodeIds, addedNodeIds }, hasSelected)
  const night = { nodeIds: ['night'], isPast: false }
  expect(last(['photo'])).toEqual(night)
  expect(last([])).toEqual(night)
  expect(last(['summary'])).toEqual(night)
  expect(last(['other'])).toEqual({ ...night, isPast: true })
  expect(last(['night'])).toEqual({ nodeIds: [], isPast: true })
  expect(last(['photo'], [], true)).toEqual({ ...night, isPast: true })
  expect(last(['photo'], ['photo'])).toEqual({ ...night, isPast: true })
  // “放到右下角” goes on from the last result.
  expect(last(['photo', 'other'], ['other'])).toEqual(night)
  expect(topicTexts(said(user('按清单画'), user('继续')))).toEqual(['list', 'summary', 'script'])
  const next = said(user('画一只猫', { references: { newTopic: true } }))
  expect([lastResults(next, {}).nodeIds, topicTexts(next)]).toEqual([[], []])
})
