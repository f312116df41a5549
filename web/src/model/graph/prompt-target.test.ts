import { expect, test } from 'vitest'
import { graphOf, node, nodeOf } from '../sample-graph'
import { promptTarget, writePrompt } from './prompt-target'

test('a prompt goes back to where the picture got its own', () => {
  const picture = node('picture', 'image-display', { assetId: 'a' })
  const copy = node('copy', 'image-display')
  const maker = node('maker', 'ai-image-flux', { status: 'running', data: { requestId: 'r' } })
  const text = node('text', 'text-display', { prompt: '旧', status: 'stale' })
  const links: [string, string][] = [
    ['maker.images', 'picture.images'],
    ['picture.output', 'copy.image'],
  ]
  const graph = graphOf([picture, copy, maker, text], links)
  expect(promptTarget(graph, 'copy')?.id).toBe('maker')
  expect(promptTarget(graph, 'maker')).toBeUndefined()
  const written = writePrompt(graph, 'maker', '新')
  expect(nodeOf(written, 'maker'), 'the request goes on').toMatchObject({
    prompt: '新',
    status: 'running',
  })

  const fed = graphOf(graph.nodes, [...links, ['text.output', 'maker.prompt']])
  expect(promptTarget(fed, 'copy')?.id).toBe('text')
  expect(nodeOf(writePrompt(fed, 'text', '新'), 'text')).toMatchObject({
    prompt: '新',
    status: 'ready',
    data: { followInput: false },
  })
})
