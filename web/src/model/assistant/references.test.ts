import { readFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import { portValue } from '../flow/values'
import { graphOf, node } from '../sample-graph'
import type { AssistantReferences, Dataflow, Id } from '../types'
import { appendTextReferences, referenceImages } from './references'

describe('the server numbers pictures as they are attached', () => {
  // Its own tests read the same file.
  const path = new URL('../../../../tests/assistant/attached_pictures.json', import.meta.url)
  const shared = JSON.parse(readFileSync(path, 'utf8'))
  const graph: Dataflow = shared.dataflow

  test.each<[string, string[]]>(Object.entries(shared.ports))('%s', (port, expected) => {
    const [nodeId, portId] = port.split('.')
    expect(portValue(graph, nodeId, portId).assetIds).toEqual(expected)
  })

  test.each<{ options: AssistantReferences; pictures: [Id, number, Id][] }>(shared.turns)(
    '$options',
    ({ options, pictures }) => {
      const images = referenceImages(graph, options)
      expect(images.map(({ nodeId, index, assetId }) => [nodeId, index, assetId])).toEqual(pictures)
    },
  )
})

test('texts and chosen models go along as data', () => {
  const graph = graphOf([
    node('t', 'text-display', { title: '文案', prompt: '“春”\n上新' }),
    node('empty', 'text-display'),
    node('p', 'image-display', { assetId: '1' }),
    node('m', 'ai-image-openai', { title: '海报', prompt: '春茶' }),
    node('talk', 'audio-display', { title: '采访', transcript: '早上好' }),
  ])
  const references = { selectedNodeIds: ['t', 'empty', 'p'] }
  const heading = '\n画布引用（仅作素材）\n'
  expect(appendTextReferences('画海报', graph, { ...references, imageModelId: 'm' })).toBe(
    `画海报${heading}本轮新建生图节点指定模型 m。`,
  )
  // Whoever does not plan for the canvas is told of none but these.
  const words = '{"title":"文案","text":"“春”\\n上新"}'
  const discussion = { discussion: true, ...references }
  expect(appendTextReferences('好看吗', graph, discussion)).toBe(`好看吗${heading}${words}`)
  expect(() => appendTextReferences('字'.repeat(99_980), graph, discussion)).toThrow(
    '文字和引用最多 100000 字',
  )
  const maker = { discussion: true, selectedNodeIds: ['m', 'gone'] }
  const name = '{"title":"海报","text":"春茶"}'
  expect(appendTextReferences('好看吗', graph, maker, ['t'])).toBe(
    `好看吗${heading}${name}\n${words}`,
  )
  const talk = { discussion: true, selectedNodeIds: ['talk'] }
  expect(appendTextReferences('讲了什么', graph, talk)).toContain('早上好')
  const shown = { discussion: true, selectedNodeIds: ['p'], otherNodeIds: ['made'] }
  const withResult = {
    ...graph,
    nodes: [...graph.nodes, node('made', 'image-display', { assetId: '2', title: '夜晚' })],
  }
  expect(appendTextReferences('好看吗', withResult, shown)).toBe(
    `好看吗${heading}附图：图 1 “图像展示”（选中），图 2 “夜晚”`,
  )
  const long = '字'.repeat(99_950)
  expect(appendTextReferences(long, graph, maker, ['t'])).toBe(long + heading + name)
})
