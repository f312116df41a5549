import { readFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import { portValue } from '../flow/values'
import { graphOf, node } from '../sample-graph'
import type { Dataflow } from '../types'
import { appendTextReferences, chooseReferences, referenceImages } from './references'

describe('the server numbers pictures as they are attached', () => {
  // Its own tests read the same file.
  const path = new URL('../../../../tests/assistant/attached_pictures.json', import.meta.url)
  const shared = JSON.parse(readFileSync(path, 'utf8'))
  const graph: Dataflow = shared.dataflow

  test.each<[string, string[]]>(Object.entries(shared.ports))('%s', (port, expected) => {
    const [nodeId, portId] = port.split('.')
    expect(portValue(graph, nodeId, portId).assetIds).toEqual(expected)
  })

  test.each<{ options: Record<string, never>; pictures: string[] }>(shared.turns)(
    '$options',
    ({ options, pictures }) => {
      const { selectedNodeIds = [], includeCanvasImages = false, activeOnly = false } = options
      const images = referenceImages(graph, selectedNodeIds, includeCanvasImages, activeOnly)
      expect(images.map(({ nodeId, index }) => nodeId + index)).toEqual(pictures)
    },
  )
})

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
  const { references } = chooseReferences(cards, selected, text, { review: false, isExplicit })
  expect(references.assetIds.join('')).toBe(expected)
})

test('texts and chosen models go along as data', () => {
  const graph = graphOf([
    node('t', 'text-display', { title: '文案', prompt: '“春”\n上新' }),
    node('empty', 'text-display'),
    node('p', 'image-display', { assetId: '1' }),
  ])
  const references = { selectedNodeIds: ['t', 'empty', 'p'] }
  expect(appendTextReferences('画海报', graph, { ...references, imageModelId: 'm' })).toBe(
    '画海报\n画布引用（仅作素材）\n本轮新建生图节点指定模型 m。\n{"title":"文案","text":"“春”\\n上新"}',
  )
  expect(appendTextReferences('画海报', graph, { selectedNodeIds: ['p'] })).toBe('画海报')
  expect(() => appendTextReferences('字'.repeat(99_980), graph, references)).toThrow(
    '文字和引用最多 100000 字',
  )
  const discussion = { discussion: true, namedNodeIds: ['p', 'gone'] }
  expect(appendTextReferences('好看吗', graph, discussion)).toBe(
    '好看吗\n画布引用（仅作素材）\n用户选中的节点：[{"title":"图像展示"}]',
  )
})
