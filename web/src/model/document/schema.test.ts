import { describe, expect, test } from 'vitest'
import { graphOf, link, node } from '../sample-graph'
import type { CanvasDocument, CanvasState, ImageLayer } from '../types'
import { convertCanvasToDataflow } from './convert'
import { canvasFault, dataflowFault } from './schema'

const uuid = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`
const [a, b, c, d] = [1, 2, 3, 4].map(uuid)

const state = (fields: object = {}): CanvasState => ({
  items: [],
  selectedId: null,
  view: { x: 0, y: 0, scale: 1 },
  ...fields,
})

describe('a stored graph', () => {
  const text = (id: string, fields = {}) => node(id, 'text-display', fields)
  const wire = (id: string, from: string, to: string) => ({ ...link(from, to), id })
  const layer = { id: '1', assetId: a, name: '底图', visible: true, order: 0, isBackground: true }
  const stack = (items: ImageLayer[]) => ({
    imageLayerStack: { sourceAssetId: a, width: 1, height: 1, items },
  })

  test.each<[string, object, string | undefined]>([
    ['with fields of a later version', { nodes: [text(a, { later: 1 })], links: [] }, undefined],
    [
      'with a long task',
      { nodes: [text(a, { data: { expandTask: 'x'.repeat(4001) } })], links: [] },
      undefined,
    ],
    [
      'with a long value',
      { nodes: [text(a, { data: { other: 'x'.repeat(4001) } })], links: [] },
      '节点数据不能超过 4000 个字符',
    ],
    [
      'counted in characters',
      { nodes: [text(a, { title: '😀'.repeat(120) })], links: [] },
      undefined,
    ],
    [
      'with a long title',
      { nodes: [text(a, { title: '😀'.repeat(121) })], links: [] },
      '画布数据无效',
    ],
    [
      'with a narrow note',
      { nodes: [], links: [], notes: [{ id: a, x: 0, y: 0, width: 79, text: '' }] },
      '画布数据无效',
    ],
    [
      'with a group of one',
      { nodes: [text(a)], links: [], groups: [{ id: b, memberIds: [a] }] },
      '画布数据无效',
    ],
    ['with two equal nodes', { nodes: [text(a), text(a)], links: [] }, '节点或标注编号重复'],
    [
      'with a member in two groups',
      {
        nodes: [text(a), text(b)],
        links: [],
        groups: [
          { id: c, memberIds: [a, b] },
          { id: d, memberIds: [a, b] },
        ],
      },
      '分组成员重复或不存在',
    ],
    [
      'with a loop',
      {
        nodes: [text(a), text(b)],
        links: [wire(c, `${a}.output`, `${b}.text`), wire(d, `${b}.output`, `${a}.text`)],
      },
      '数据连线无效：cycle',
    ],
    ['with layers', { nodes: [node(a, 'image-display', stack([layer]))], links: [] }, undefined],
    [
      'with two layers of one name and order',
      {
        nodes: [node(a, 'image-display', stack([layer, { ...layer, id: '2', assetId: b }]))],
        links: [],
      },
      '图层顺序重复',
    ],
    [
      'without a background',
      { nodes: [node(a, 'image-display', stack([{ ...layer, order: 1 }]))], links: [] },
      '图层堆栈需要一个位于底部的底图',
    ],
    [
      'with a broken sound',
      {
        nodes: [
          node(a, 'audio-display', {
            audioEdit: {
              version: 1,
              sourceDuration: 1,
              segments: [
                { sourceAssetId: a, inPoint: 0, outPoint: 2, gain: 1, fadeIn: 0, fadeOut: 0 },
              ],
            },
          }),
        ],
        links: [],
      },
      '音频片段参数无效',
    ],
  ])('%s', (_, graph, expected) => {
    expect(dataflowFault(graph)).toBe(expected)
  })
})

describe('a stored board', () => {
  const item = (id: string, fields = {}) => ({
    ...{ id, assetId: d, kind: 'image', x: 0, y: 0, width: 100, height: 100, visible: true },
    ...fields,
  })
  const source = { sourceWidth: 100, sourceHeight: 100 }
  const end = (itemId: string) => ({ itemId, side: 'left' })
  const connection = { id: c, from: end(a), to: end(b), style: 'step' }
  const selection = { x: 50, y: 0, width: 51, height: 20 }

  test.each<[string, object, string | undefined]>([
    [
      'that is sound',
      { items: [item(a, { parentId: b }), item(b)], connections: [connection] },
      undefined,
    ],
    ['zoomed too far', { view: { x: 0, y: 0, scale: 300 } }, '画布数据无效'],
    [
      'linked to nothing',
      { items: [item(a)], connections: [connection] },
      '连线编号重复或连接图片不存在',
    ],
    ['with equal layers', { items: [item(a), item(a)] }, '画布图层编号重复'],
    ['with a lost selection', { selectedId: a }, '选中的图层不存在'],
    [
      'with parents in a loop',
      { items: [item(a, { parentId: b }), item(b, { parentId: a })] },
      '画布父级不存在或存在循环',
    ],
    ['selected outside', { items: [item(a, { ...source, selection })] }, '选区超出原图范围'],
  ])('%s', (_, fields, expected) => {
    expect(canvasFault(state(fields))).toBe(expected)
  })
})

describe('opening an old canvas', () => {
  const open = (fields: object) => {
    const canvas = { id: a, state: state(fields) } as CanvasDocument
    return { canvas, opened: convertCanvasToDataflow(canvas) }
  }

  test('removed kinds go, with their wires and groups', () => {
    const dataflow = graphOf(
      [node(a, 'model3d'), node(b, 'image-display')],
      [[`${a}.image`, `${b}.image`]],
      {
        notes: [{ id: c, x: 0, y: 0, width: 100, text: '' }],
        groups: [{ id: d, memberIds: [a, c] }],
      },
    )
    const { opened } = open({ dataflow, selectedId: a })
    expect(opened.state).toMatchObject({ selectedId: null, dataflow: { links: [], groups: [] } })
    expect(opened.state.dataflow?.nodes).toHaveLength(1)
    const current = open({ dataflow: graphOf([node(b, 'image-display')]) })
    expect(current.opened).toBe(current.canvas)
    const unpublished = { ...current.canvas, published: null } as unknown as CanvasDocument
    expect(convertCanvasToDataflow(unpublished), 'or looking at it would save it').toBe(unpublished)
  })

  test('a board becomes a graph and keeps its own fields', () => {
    const item = {
      kind: 'result',
      assetId: 'x',
      x: 1,
      y: 2,
      width: 30,
      height: 40,
      modelLabel: ' GPT ',
    }
    const between = (id: string, from: string, to: string) => ({
      id,
      from: { itemId: from },
      to: { itemId: to },
    })
    const { opened } = open({
      items: [
        { ...item, id: a },
        { ...item, id: b, assetId: 'y', sourceId: a },
      ],
      objects: [
        { id: c, kind: 'ai-text', x: 0, y: 0, text: '问' },
        { id: d, kind: 'note' },
      ],
      connections: [between('l', a, b), between('m', b, a)],
    })
    const graph = opened.state.dataflow
    expect(graph?.links).toEqual([{ ...link(`${a}.output`, `${b}.images`), id: 'l' }])
    expect(graph?.nodes.map(({ kind }) => kind)).toEqual([
      'image-display',
      'image-display',
      'ai-chat',
    ])
    expect(graph?.nodes[1]).toMatchObject({ sourceNodeId: a, data: { legacyWidth: 30 } })
    expect(graph?.imageModelLabels).toEqual({ x: 'GPT', y: 'GPT' })
    expect(opened.state.items).toHaveLength(2)
    expect(opened.state.objects).toEqual([{ id: d, kind: 'note' }])
  })
})
