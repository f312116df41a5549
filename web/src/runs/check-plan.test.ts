import { expect, test } from 'vitest'
import { prepareRuns } from '../model/assistant/apply-runs'
import type { ModelCatalogView, ModelEntry } from '../model/models/catalog'
import { newId } from '../model/new-id'
import { graphOf, node } from '../model/sample-graph'
import type { DataflowNode } from '../model/types'
import { checkRunsAhead } from './check-plan'

const film = { series: 'video-other', mediaKind: 'video' as const }
const models: ModelEntry[] = [
  { id: 'painter', series: 'openai', pictures: { least: 0, most: 3 } },
  { id: 'wanx', series: 'other', providerProtocol: 'dashscope-image-edit' },
  { id: 'words', ...film, pictures: { least: 0, most: 0 } },
  { id: 'frame', ...film, pictures: { least: 0, most: 1 } },
  { id: 'frames', ...film, pictures: { least: 0, most: 2 } },
]
const known: ModelCatalogView = { models, series: [], assistantModels: {}, modelDefaults: {} }

const painter = (id: string, fields: Partial<DataflowNode> = {}) =>
  node(id, 'ai-image-openai', { prompt: '清晨的咖啡店', modelId: 'painter', ...fields })
const clip = (modelId: string, prompt = '镜头缓缓推近') =>
  node('last', 'ai-video-minimax', { prompt, modelId })
const speech = node('last', 'ai-tts', { prompt: '清晨，店门开了。' })

// Two pictures, each on a card of its own, and what is made of them.
const plan = (last: DataflowNode, wires: string[], fields: Partial<DataflowNode> = {}) =>
  graphOf(
    [painter('a', fields), painter('b'), ...['x', 'y'].map(id => node(id, 'image-display')), last],
    [
      ['a.images', 'x.images'],
      ['b.images', 'y.images'],
      ...wires.map((wire): [string, string] => wire.split(' ') as [string, string]),
    ],
  )
const bothFrames = ['x.output last.image', 'y.output last.last-frame']

test.each([
  ['', plan(clip('frames'), bothFrames)],
  ['最多接入 1 张视频输入图像，当前为 2 张', plan(clip('frame'), bothFrames)],
  ['只由文字生成视频，不接受图像', plan(clip('words'), ['x.output last.image'])],
  ['只接入了尾帧', plan(clip('frames'), ['x.output last.last-frame'])],
  ['请输入 4～7000 字的有效提示词', plan(clip('frames', '旋转'), [])],
  ['', plan(painter('last'), ['x.outputs last.reference'], { data: { quantity: 3 } })],
  [
    '最多接入 3 张图像，当前为 4 张',
    plan(painter('last'), ['x.outputs last.reference'], { data: { quantity: 4 } }),
  ],
  ['请输入 4～7000 字的有效提示词', plan(clip('frames', '旋转一圈'.repeat(1751)), [])],
  ['4～800 字', plan(painter('last', { modelId: 'wanx', prompt: '字'.repeat(801) }), [])],
  ['请在“模型与服务”中启用语音模型', plan(speech, [])],
  [
    '“海浪”还没有提取当前帧',
    graphOf(
      [
        { ...clip('words'), id: 'a' },
        node('film', 'video-display', { title: '海浪' }),
        clip('frame'),
      ],
      [
        ['a.video', 'film.video'],
        ['film.frame', 'last.image'],
      ],
    ),
  ],
])(
  'what a later card would refuse is told before the pictures for it are paid: %s',
  (fault, graph) => {
    const check = () => checkRunsAhead(graph, ['a', 'b', 'last'], known)
    if (fault) expect(check).toThrow(fault)
    else expect(check).not.toThrow()
  },
)

test('a film may be made of a picture into which an earlier card still has to bring its region', () => {
  const region = {
    localEditSourceAssetId: 'whole',
    localEditSourceWidth: 100,
    localEditSourceHeight: 100,
    localEditCropX: 10,
    localEditCropY: 20,
    localEditCropWidth: 30,
    localEditCropHeight: 40,
  }
  const graph = graphOf(
    [
      node('photo', 'image-display', { assetId: 'whole' }),
      node('region', 'image-local-edit', { cropAssetId: 'part', data: region }),
      painter('a'),
      painter('b'),
      clip('frame'),
    ],
    [
      ['photo.output', 'region.source'],
      ['region.crop', 'a.source'],
      ['region.crop', 'b.source'],
      ['a.images', 'region.edited'],
      ['region.output', 'last.image'],
    ],
  )
  const prepared = prepareRuns(graph, ['a', 'last'], newId)
  expect(() => checkRunsAhead(prepared, ['a', 'last'], known)).not.toThrow()
  expect(() => checkRunsAhead(graph, ['last'], known)).toThrow('还没有内容')
  expect(() => prepareRuns(graph, ['b'], newId), 'another edit of the region').not.toThrow()
})

test('a text that is too long to be spoken is told before, too', () => {
  const service = { modelIds: ['voice'], models: [] }
  const talking = {
    ...known,
    assistantModels: { speech: service },
    modelDefaults: { speech: 'voice' },
  }
  const check = (length: number) => () =>
    checkRunsAhead(plan({ ...speech, prompt: '字'.repeat(length) }, []), ['a', 'last'], talking)
  expect(check(7000)).not.toThrow()
  expect(check(7001)).toThrow('朗读文本最多 7000 字，现有 7001 字')
})

test.each([
  ['gpt-image-2', '去掉', false],
  ['gpt-image-2', '去掉猫 ', false],
  ['gpt-image-2', '去掉猫咪', true],
  // A model without masks is told in words where it may paint.
  ['painter', '去掉', true],
])('%s may be told “%s” for a selection: %s', (modelId, prompt, isEnough) => {
  const selection = { id: 's', assetId: 'mask', sourceAssetId: 'p' }
  const nodes = [
    node('photo', 'image-display', { assetIds: ['p'] }),
    node('m', 'mask-editor', { selections: [selection], publishedSelectionId: 's' } as object),
    node('words', 'text-display', { prompt }),
    painter('edit', { modelId }),
  ]
  const graph = graphOf(nodes, [
    ['photo.output', 'm.source'],
    ['photo.output', 'edit.source'],
    ['m.mask', 'edit.mask'],
    ['words.output', 'edit.prompt'],
  ])
  const openai = { providerProtocol: 'openai-v1-images-generations', series: 'openai' }
  const offered = { ...known, models: [...models, { id: 'gpt-image-2', ...openai }] }
  const check = () => checkRunsAhead(graph, ['edit'], offered)
  if (isEnough) expect(check).not.toThrow()
  else expect(check).toThrow('请输入 4～7000 字')
})
