import { describe, expect, test } from 'vitest'
import sharedFields from '../../../../src/library/shared_fields.json'
import { dataflowFault } from '../document/schema'
import type { ModelCatalogView } from '../models/catalog'
import type { NodeDataKey } from '../nodes/node-data'
import { runStateKeys } from '../nodes/run-state'
import { graphOf, link, node, nodeOf } from '../sample-graph'
import type {
  AudioEdit,
  AudioSegment,
  Dataflow,
  DataflowGroup,
  DataflowLink,
  DataflowNode,
  DataflowNote,
  ImageLayer,
  ImageLayerStack,
  NodeSelection,
  PortRef,
} from '../types'
import { batchOutcome } from './batch'
import type { SharedItem } from './items'
import {
  type CanvasTemplate,
  forSharing,
  insertTemplate,
  mediaOf,
  templateFromGroup,
  templateFromSelection,
} from './template'
import { checkedPrompt, parseTags, promptTitle } from './texts'

test.each([
  ['晨雾远山。左侧来光。不加文字。', '晨雾远山。左侧来光。'],
  ['Tea, v1.5 now. Soft  light! No text', 'Tea, v1.5 now. Soft light!'],
  ['\n茶山\r\n\r\n 晨雾\n红日', '茶山 晨雾'],
  ['雾'.repeat(49), `${'雾'.repeat(48)}…`],
  ['🍵'.repeat(48), '🍵'.repeat(48)],
])('the title of prompt %j', (prompt, title) => {
  expect(promptTitle(prompt)).toBe(title)
})

test('texts that cannot be shared are refused', () => {
  expect(checkedPrompt(` ${'茶'.repeat(7000)}\n`)).toHaveLength(7000)
  expect(() => checkedPrompt('茶'.repeat(7001))).toThrow('提示词不能超过 7000 字')
  expect(() => checkedPrompt(' \n')).toThrow('提示词不能为空')
  expect(parseTags(' 茶，主视觉、,茶, a b ')).toEqual(['茶', '主视觉', 'a b'])
  expect(() => parseTags('1,2,3,4,5,6,7,8,9,10,11,12,13')).toThrow('最多可添加 12 个标签')
  expect(() => parseTags('茶'.repeat(33))).toThrow('每个标签不能超过 32 字')
})

type Fields<T> = Record<keyof T, string>

/** What becomes of each field when a part of a canvas is shared. One that is missing there does not compile. */
const shared: {
  node: Fields<DataflowNode>
  data: Record<NodeDataKey, string>
  selection: Fields<NodeSelection>
  layerStack: Fields<ImageLayerStack>
  layer: Fields<ImageLayer>
  audioEdit: Fields<AudioEdit>
  audioSegment: Fields<AudioSegment>
  note: Fields<DataflowNote>
  link: Fields<DataflowLink>
  linkEnd: Fields<PortRef>
  group: Fields<DataflowGroup>
} = sharedFields

test('no order goes along with a shared card', () => {
  expect(runStateKeys.filter(key => shared.data[key] !== 'stays')).toEqual([])
})

describe('templates', () => {
  const follows = { data: { followInput: true } }
  const graph = graphOf(
    [
      node('words', 'text-display', { prompt: '晨雾' }),
      node('ai', 'ai-image-seedream', { x: 400, prompt: '旧', assetIds: ['a', 'b'] }),
      node('out', 'image-display', { x: 800, assetIds: ['a', 'b'], activeIndex: 1, ...follows }),
      node('next', 'image-display', { x: 1200, assetId: 'a', assetIds: ['a'], ...follows }),
    ],
    [
      ['words.output', 'ai.prompt'],
      ['ai.output', 'out.images'],
      ['out.output', 'next.image'],
    ],
    {
      wireStyle: 'rounded',
      groups: [{ id: 'g', memberIds: ['out', 'next'] }],
      notes: [{ id: 'note', x: 0, y: 500, width: 200, text: '留白' }],
    },
  )

  test('a group leaves behind only what it is fed from outside', () => {
    const template = templateFromGroup(graph, ['g'])
    expect(template?.groups[0].title).toBe('分组 1')
    expect(template?.wireStyle).toBe('rounded')
    expect(nodeOf(template as Dataflow, 'out')).not.toHaveProperty('assetIds')
    expect(nodeOf(template as Dataflow, 'next').assetIds).toEqual(['a'])
    expect(templateFromGroup(graph, ['ai'])).toBeUndefined()
  })

  test('a card alone carries what it shows and what it is told', () => {
    expect(templateFromSelection(graph, ['ai'])?.nodes[0].prompt).toBe('晨雾')
    const [shown] = templateFromSelection({ ...graph, groups: [] }, ['out'])?.nodes ?? []
    expect(shown.data?.followInput).toBe(false)
    expect(mediaOf(shown)).toEqual({ assetId: 'b', isVideo: false })
    expect(mediaOf(node('t', 'text-display', { assetId: 'a' }))).toBeUndefined()
    const film = node('f', 'file-link', { assetId: 'a', data: { mimeType: 'video/mp4' } })
    expect(mediaOf(film)?.isVideo).toBe(true)
  })

  test('what is shared names the model of each card, and leaves out talk and what was cropped away', () => {
    const catalog: ModelCatalogView = {
      series: [],
      models: [
        { id: 'dream', series: 'seedream' },
        { id: 'gpt', series: 'openai' },
      ],
      assistantModels: { speech: { modelIds: ['voice'], models: [], defaultModelId: 'voice' } },
      modelDefaults: { image: 'dream' },
    }
    const cards = graphOf([
      node('none', 'ai-image-openai', {
        messages: [{ id: 'm', role: 'user', content: '客户的电话' }],
      }),
      node('own', 'ai-image-openai', { modelId: 'gpt' }),
      node('gone', 'ai-image-openai', { modelId: 'gone', data: { modelSeries: 'openai' } }),
      node('speech', 'ai-tts'),
      node('print', 'image-display', {
        ...{ assetId: 'crop', assetIds: ['crop'], imageVersions: [['客户', 'crop']] },
        imageCrops: [{ assetId: 'crop', sourceAssetId: '客户', x: 0, y: 0, width: 9, height: 9 }],
      }),
    ])
    const shared = forSharing(templateFromSelection(cards) as CanvasTemplate, catalog).nodes
    expect(shared.map(({ modelId }) => modelId)).toEqual([
      'dream',
      'gpt',
      'gpt',
      'voice',
      undefined,
    ])
    expect(shared[0].data?.modelSeries).toBe('seedream')
    expect(JSON.stringify(shared)).not.toContain('客户')
  })

  test('pictures that were deleted from the canvas, or exchanged for others, are not shared', () => {
    const region = { localEditSourceAssetId: '客户', localEditStitchedSourceAssetId: '客户' }
    const selection = { id: 's', name: '', assetId: '客户的脸', width: 9, height: 9 }
    const cards = graphOf(
      [
        node('ai', 'ai-image-seedream', { assetId: 'kept', assetIds: ['kept', '客户'] }),
        node('out', 'image-display', {
          assetIds: ['kept'],
          expandedAssetIds: ['客户'],
          data: { followInput: false },
        }),
        node('alone', 'ai-image-seedream', { assetId: '客户', assetIds: ['客户'] }),
        node('wired', 'ai-image-seedream', { assetIds: ['sent'] }),
        node('film', 'ai-video-minimax'),
        node('clip', 'video-display', { assetIds: ['clip'], frameAssetId: '客户' }),
        node('part', 'image-local-edit', {
          cropAssetId: '客户的脸',
          assetId: '客户',
          data: region,
        }),
        node('mask', 'mask-editor', { selections: [{ ...selection, sourceAssetId: '客户' }] }),
      ],
      [
        link('ai.output', 'out.images', { pinnedImageAssetId: '客户' }),
        ['wired.output', 'film.image'],
        ['out.output', 'part.source'],
        ['out.output', 'mask.source'],
      ],
    )
    const catalog = { models: [], modelDefaults: {} } as unknown as ModelCatalogView
    const { nodes: shared, links } = forSharing(
      templateFromSelection(cards) as CanvasTemplate,
      catalog,
    )
    expect(JSON.stringify([shared, links])).not.toContain('客户')
    expect(shared.slice(0, 4).map(({ assetIds }) => assetIds)).toEqual([
      ['kept'],
      ['kept'],
      undefined,
      ['sent'],
    ])
  })

  test('a sound that is only played cut is named by the card that cuts it, and by no other', () => {
    const keeps = (outPoint: number): AudioEdit => {
      const part = { sourceAssetId: 'take', inPoint: 0, outPoint, gain: 1, fadeIn: 0, fadeOut: 0 }
      return { version: 1, sourceDuration: 9, segments: [part] }
    }
    const take = { assetId: 'take', assetIds: ['take'] }
    const cards = graphOf(
      [
        node('speech', 'ai-tts', take),
        node('cut', 'audio-display', { ...take, audioEdit: keeps(2) }),
        node('next', 'audio-display', { ...take, ...follows, audioEdit: keeps(5) }),
      ],
      [
        ['speech.audio', 'cut.audio'],
        ['cut.output', 'next.audio'],
      ],
    )
    const catalog = { models: [], modelDefaults: {}, assistantModels: {} }
    const share = (graph: Dataflow) =>
      forSharing(templateFromSelection(graph) as CanvasTemplate, catalog as never)
    const named = ({ nodes }: CanvasTemplate) =>
      nodes.map(({ assetIds, audioEdit }) => [assetIds, audioEdit?.segments[0].outPoint])
    expect(named(share(cards))).toEqual([
      [undefined, undefined],
      [['take'], 2],
      [undefined, undefined],
    ])
    const whole = { ...cards, nodes: [...cards.nodes, node('whole', 'audio-display', take)] }
    expect(named(share(whole))[0]).toEqual([['take'], undefined])
  })

  test('a template lands with its middle at the point, under new ids', () => {
    let count = 0
    const newId = () => `00000000-0000-4000-8000-${String(++count).padStart(12, '0')}`
    const template = { nodes: [node('a', 'text-display')], links: [], notes: [], groups: [] }
    template.nodes[0] = { ...template.nodes[0], x: 5000, y: 5000, width: 200, height: 300 }
    const inserted = insertTemplate(graphOf([]), template, { x: 0, y: 0 }, newId)
    expect(inserted?.graph.nodes[0]).toMatchObject({
      id: newId().replace(/2$/, '1'),
      x: -100,
      y: -150,
    })
    expect(dataflowFault(inserted?.graph)).toBeUndefined()

    const full = graphOf(Array.from({ length: 300 }, (_, i) => node(`n${i}`, 'text-display')))
    expect(insertTemplate(full, template, { x: 0, y: 0 }, newId)).toBeUndefined()
    expect(templateFromSelection(graph)).toMatchObject({ notes: graph.notes, links: graph.links })
    expect(templateFromSelection(graphOf([], [link('a.b', 'c.d')]))).toBeUndefined()
  })
})

test('what another try cannot change leaves the selection', () => {
  const items = ['a', 'b', 'c'].map(id => ({ id, title: `名${id}` }) as SharedItem)
  const outcome = batchOutcome('delete', items, [
    { id: 'a', ok: true },
    { id: 'b', ok: false, code: 'changed', reason: '资源已更新' },
    { id: 'c', ok: false, code: 'unavailable', reason: '无法访问' },
  ])
  expect(outcome.message).toBe('已将 1 项移入「最近删除」，2 项未完成')
  expect([...outcome.settled]).toEqual(['a', 'b'])
  expect(outcome.failures[1]).toEqual({ id: 'c', title: '名c', reason: '无法访问' })
})
