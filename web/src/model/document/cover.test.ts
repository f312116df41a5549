import { describe, expect, test } from 'vitest'
import { graphOf, link, node } from '../sample-graph'
import type { CanvasState, Dataflow } from '../types'
import { coverDiagram, coverMedia, coverNote } from './cover'

const stateOf = (dataflow: Partial<Dataflow>, more: Partial<CanvasState> = {}) =>
  ({
    items: [],
    dataflow: { nodes: [], links: [], ...dataflow },
    ...more,
  }) as unknown as CanvasState
const note = (text: string, y = 0, x = 0) => ({ id: `${text}${x}`, x, y, width: 200, text })

describe('pictures', () => {
  const ids = (state: CanvasState) => coverMedia(state).map(({ assetId }) => assetId)

  test('the last node comes first; a video gives its poster', () => {
    const state = stateOf({
      nodes: [
        node('a', 'image-display', { assetIds: ['1', '2', '3'], activeIndex: 1 }),
        node('b', 'text-display', { referenceAssetIds: ['r'] }),
        node('c', 'video-display', { assetId: 'film', thumbnailAssetId: 'poster' }),
      ],
    })
    expect(coverMedia(state)[0]).toEqual({ assetId: 'poster', isVideo: true })
    expect(ids(state)).toEqual(['poster', '2', '1', '3', 'r'])
  })

  test('a picture waiting to be adopted stands before the adopted one', () => {
    const data = { localImagePreviewAssetId: 'new' }
    expect(ids(stateOf({ nodes: [node('a', 'image-display', { assetId: '1', data })] }))).toEqual([
      'new',
      '1',
    ])
  })

  test('files count by their type, and visible layers of old canvases come last', () => {
    const file = (id: string, mimeType: string) =>
      node(id, 'file-link', { assetId: id, data: { mimeType } })
    const items = [{ assetId: 'old' }, { assetId: 'hidden', visible: false }, { assetId: 'newer' }]
    const state = stateOf(
      { nodes: [file('text', 'text/plain'), file('film', 'video/mp4')] },
      { items },
    )
    expect(ids(state)).toEqual(['film', 'newer', 'old'])
  })

  test('six are enough', () => {
    const assetIds = ['1', '2', '3', '4', '5', '6', '7']
    expect(ids(stateOf({ nodes: [node('a', 'image-display', { assetIds })] }))).toHaveLength(6)
  })
})

describe('text', () => {
  const nodes = [node('a', 'ai-chat'), node('b', 'ai-chat')]

  test('the top note stands for a canvas with at least as many notes as nodes', () => {
    const notes = [note('下', 9), note('右', 1, 5), note('采访提纲\n一\n二', 1), note('  ', 0)]
    expect(coverNote(stateOf({ nodes, notes }))).toEqual({ title: '采访提纲', text: '一\n二' })
    expect(coverNote(stateOf({ nodes, notes: [note('一'), note(' ')] }))).toBeNull()
    expect(coverNote(stateOf({}))).toBeNull()
    expect(coverNote(stateOf({}, { objects: [{ kind: 'note', text: '旧' }] }))?.title).toBe('旧')
  })
})

test('the diagram frames all nodes and shortens what they say', () => {
  const nodes = [
    node('a', 'ai-image-openai', {
      x: 0,
      y: 0,
      width: 200,
      height: 100,
      prompt: '一二三四五六七八九十一二三四',
    }),
    node('b', 'ai-chat', {
      x: 800,
      y: 0,
      width: 200,
      height: 100,
      title: '一二三四五六七八九十一',
    }),
  ]
  const diagram = coverDiagram(graphOf(nodes, [link('a.images', 'b.images')]))
  expect(diagram?.frame).toEqual({ x: -80, y: -80, width: 1160, height: 260 })
  expect(diagram?.nodes.map(({ category, name, line }) => [category, name, line])).toEqual([
    ['image', 'AI 生图', '一二三四五六七八九十一二…'],
    ['chat', '一二三四五六七八九…', ''],
  ])
  expect(diagram?.wires[0].path).toMatch(/^M200[ ,]50C/)
  expect(coverDiagram(graphOf([]))).toBeNull()
})
