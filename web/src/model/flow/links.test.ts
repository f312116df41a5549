import { expect, test } from 'vitest'
import { graphOf, link, node } from '../sample-graph'
import { checkLink, linkFaultMessage } from './links'

const nodes = [
  node('text', 'text-display'),
  node('text2', 'text-display'),
  node('show', 'image-display'),
  node('ai', 'ai-image-openai'),
  node('edit', 'image-local-edit'),
]

test.each<[string, [string, string][], string, string, string]>([
  ['several images into one', [], 'show.outputs', 'ai.source', 'type-mismatch'],
  ['one image into several', [], 'show.output', 'ai.reference', 'ok'],
  ['a second text', [['text2.output', 'text.text']], 'ai.images', 'text.text', 'type-mismatch'],
  ['an input as source', [], 'ai.prompt', 'text.text', 'wrong-direction'],
  ['an unknown port', [], 'ai.nothing', 'text.text', 'invalid-port'],
  ['an unknown node', [], 'gone.output', 'text.text', 'missing-node'],
  ['the node itself', [], 'text.output', 'text.text', 'self-link'],
  [
    'a taken input',
    [['text2.output', 'ai.prompt']],
    'text.output',
    'ai.prompt',
    'input-already-connected',
  ],
  ['a loop', [['show.output', 'ai.source']], 'ai.images', 'show.images', 'cycle'],
  ['a crop edited and pasted back', [['edit.crop', 'ai.source']], 'ai.images', 'edit.edited', 'ok'],
  ['a composite edited again', [['edit.output', 'ai.source']], 'ai.images', 'edit.edited', 'cycle'],
  [
    'a crop into its own source',
    [['edit.crop', 'show.image']],
    'show.output',
    'edit.source',
    'cycle',
  ],
])('%s', (_, links, from, to, expected) => {
  const answer = checkLink(graphOf(nodes, links), link(from, to))
  expect(answer.ok ? 'ok' : answer.reason).toBe(expected)
})

test('a taken input names the link it would lose', () => {
  const graph = graphOf(nodes, [['text2.output', 'ai.prompt']])
  expect(checkLink(graph, link('text.output', 'ai.prompt'), { replaceExisting: true })).toEqual({
    ok: true,
    replaces: ['text2.output>ai.prompt'],
  })
  const many = graphOf(nodes, [['text2.output', 'text.text']])
  expect(checkLink(many, { ...link('text2.output', 'text.text'), id: 'new' })).toEqual({ ok: true })
})

test('a refusal says what to do', () => {
  const graph = graphOf(nodes)
  expect(linkFaultMessage(graph, link('ai.images', 'ai.source'), 'type-mismatch')).toBe(
    '请先选定一张图片，再连接到单图接口。',
  )
  expect(linkFaultMessage(graph, link('text.output', 'ai.source'), 'type-mismatch')).toBe(
    '端口类型不匹配',
  )
  expect(linkFaultMessage(graph, link('text.output', 'ai.source'), 'self-link')).toBe(
    '此端口无法连接',
  )
})
