import { describe, expect, test } from 'vitest'
import { graphOf, node, nodeOf } from '../sample-graph'
import {
  capabilityProfile,
  checkImageOptions,
  cutoutMode,
  imageOptionsOf,
  maxInputImages,
} from './capabilities'
import type { ModelEntry } from './catalog'
import { modelChoices, nodeModel, nodeSeries, nodeTitle, switchNodeSeries } from './choices'
import { classifyImageSeries, modelSeries } from './series'

const openai = 'openai-v1-images-generations'
const apimart = 'apimart-v1-async-image'

test.each<[string, Partial<ModelEntry>]>([
  ['flux', { id: 'gpt-image', providerProtocol: 'bfl-flux2-image' }],
  ['luma', { id: 'x', label: 'Uni-1', providerProtocol: openai }],
  ['adai', { id: 'ad-edit', providerProtocol: 'adai-v3-async-image' }],
  ['qwen', { id: 'qwen-image', providerProtocol: 'dashscope-image-edit' }],
  ['image-tools', { id: 'outpaint', providerProtocol: 'dashscope-image-outpaint' }],
  ['midjourney', { id: 'x', label: 'MJ v8' }],
  ['seedream', { id: 'x', label: '即梦 4' }],
  ['minimax', { id: 'h3' }],
  ['image-tools', { id: 'sam-3' }],
  ['openai', { id: 'x', upstreamModelId: 'gpt_image_9' }],
  ['openai', { id: 'mine', protocol: 'OpenAI-v1-responses-image' }],
  ['other', { id: 'mine', upstreamModelId: 'theirs', protocol: openai }],
])('%s is told from %o', (series, model) => {
  expect(classifyImageSeries(model as ModelEntry)).toBe(series)
})

test('a model without a place on a node has no series', () => {
  expect(modelSeries({ id: 'outpaint', protocol: 'dashscope-image-outpaint' })).toBeUndefined()
  expect(modelSeries({ id: 'gpt-image-2', capabilities: ['text'] })).toBeUndefined()
  expect(modelSeries({ id: 'x', label: '豆包', mediaKind: 'video' })).toBe('seedance-2.5')
})

describe('abilities', () => {
  const full = {
    textToImage: true,
    imageEdit: true,
    nativeMask: false,
    markup: false,
    maxLayers: 0,
  }
  test.each<[string, string, object]>([
    ['qwen-image-3.0', openai, full],
    ['qwen-image-2.1', openai, { ...full, outpaint: 'instruction', transparency: 'prompt' }],
    ['qwen-image-2.0', 'dashscope-native-image', { ...full, outpaint: 'instruction' }],
    [
      'seedream-5-5',
      'volcengine-seedream-image',
      {
        ...full,
        markup: true,
        outpaint: 'instruction',
        transparency: 'parameter',
        maxLayers: 99,
      },
    ],
    [
      'seedream-5-0-pro',
      'volcengine-seedream-image',
      {
        ...full,
        markup: true,
        outpaint: 'instruction',
        transparency: 'rgba-input',
        maxLayers: 16,
      },
    ],
    ['seedream-4.5', 'volcengine-seedream-image', { ...full, outpaint: 'instruction' }],
    ['gemini-2.5-flash-image', 'google-v1beta-image', { ...full, outpaint: 'instruction' }],
    [
      'gpt-image-2.5-flare',
      openai,
      { ...full, nativeMask: true, markup: true, outpaint: 'mask', transparency: 'parameter' },
    ],
    ['gpt-image-1', openai, { ...full, nativeMask: true, outpaint: 'mask' }],
    ['gpt-image-2', 'openai-v1-responses-image', full],
    ['flux-2-pro', 'bfl-flux2-image', { ...full, outpaint: 'instruction' }],
    ['gpt-image-2', apimart, { ...full, outpaint: 'instruction' }],
    ['gpt-image-2.5-flare', apimart, { ...full, markup: true, outpaint: 'instruction' }],
    ['qwen-image-2.1', apimart, { ...full, outpaint: 'instruction', transparency: 'prompt' }],
  ])('%s over %s', (id, providerProtocol, expected) => {
    expect(capabilityProfile({ id, providerProtocol })).toEqual(expected)
  })

  test('who wants a transparent picture removes no ground from a photo', () => {
    const modeOf = (id: string) => cutoutMode({ id, providerProtocol: 'volcengine-seedream-image' })
    expect(modeOf('seedream-5-0-pro')).toBeUndefined()
    expect(modeOf('seedream-5-5')).toBe('parameter')
  })

  test('the server tells whether a model draws, edits or does both', () => {
    const profile = (least: number, most: number) =>
      capabilityProfile({ id: 'mine', pictures: { least, most } })
    expect(profile(0, 3)).toEqual(full)
    expect(profile(0, 0)).toEqual({ ...full, imageEdit: false })
    expect(profile(1, 3)).toEqual({ ...full, textToImage: false })
  })

  test('the telling one of two names counts', () => {
    const profile = (id: string, upstreamModelId: string) =>
      capabilityProfile({ id, upstreamModelId, providerProtocol: 'volcengine-seedream-image' })
    expect(profile('seedream-5-5', 'ep-123').maxLayers).toBe(99)
    expect(profile('mine', 'Seedream-5-0-Pro').maxLayers).toBe(16)
  })

  test.each<[number, Partial<ModelEntry>]>([
    [14, { id: 'gemini', pictures: { least: 0, most: 14 }, maxReferenceImages: 20 }],
    [0, { id: 'dall-e-3', pictures: { least: 0, most: 0 } }],
    [5, { id: 'unknown' }],
    [16, { id: 'unknown', maxReferenceImages: 40 }],
    [2, { id: 'unknown', maxReferenceImages: 2.9 }],
    [0, { id: 'unknown', maxReferenceImages: -1 }],
    [0, { id: 'film', mediaKind: 'video', maxReferenceImages: 4 }],
  ])('%i input images for %o', (count, model) => {
    expect(maxInputImages(model as ModelEntry)).toBe(count)
  })
})

test.each<[string | undefined, string, number, boolean, object]>([
  [undefined, 'gpt-image-2', 0, false, {}],
  ['当前模型需要至少一张原图', 'fun32', 0, false, {}],
  ['图层拆分需要支持拆层的模型', 'gpt-image-2', 1, false, { imageOperation: 'layers' }],
  ['图层拆分需要支持拆层的模型', 'seedream-5-5', 2, false, { imageOperation: 'layers' }],
  [
    '图层输出数量超出当前模型限制',
    'seedream-5-0-pro',
    1,
    false,
    { imageOperation: 'layers', layerMaxImages: 18 },
  ],
  [undefined, 'seedream-5-0-pro', 1, false, { imageOperation: 'layers', layerMaxImages: 17 }],
  [undefined, 'gpt-image-2', 0, false, { layerMaxImages: 500 }],
  ['当前模型或线路不支持透明背景', 'gpt-image-1', 0, false, { imageBackground: 'transparent' }],
  [
    '当前模型的透明输出需要一张带透明通道的 PNG 原图',
    'seedream-5-0-pro',
    2,
    false,
    { imageBackground: 'transparent' },
  ],
  ['当前模型或线路不支持原生蒙版', 'seedream-5-5', 1, true, { editMode: 'mask' }],
  ['当前模型或线路不支持标记编辑', 'gpt-image-1', 1, true, { editMode: 'markup' }],
])('%s: %s with %i images', (message, id, referenceCount, hasSelection, data) => {
  const model = {
    id,
    providerProtocol: id.startsWith('seedream') ? 'volcengine-seedream-image' : openai,
    pictures: { least: id === 'fun32' ? 1 : 0, most: 10 },
  }
  const options = imageOptionsOf(node('n', 'ai-image-openai', { data: data as never }))
  const answer = checkImageOptions(model, { referenceCount, hasSelection, options })
  if (message) expect(answer).toContain(message)
  else expect(answer).toBeUndefined()
})

describe('models of a node', () => {
  const models: ModelEntry[] = [
    { id: 'gpt', series: 'openai', label: 'GPT', canvasFeatured: true },
    { id: 'old', series: 'openai', canvasFeatured: false },
    {
      id: 'dream',
      series: 'seedream',
      label: 'Dream',
      canvasFeatured: true,
      defaultResolution: '2K',
    },
    { id: 'h3', series: 'minimax-h3', mediaKind: 'video', canvasFeatured: true },
    { id: 'dance', series: 'seedance-2.5', mediaKind: 'video', canvasFeatured: true },
    { id: 'veo', series: 'video-veo', mediaKind: 'video' },
    { id: 'veo-fast', series: 'video-veo', mediaKind: 'video' },
  ]
  const image = (fields = {}) => node('n', 'ai-image-openai', fields)
  const ids = (choices: ModelEntry[]) => choices.map(({ id }) => id)

  test('a fresh node takes the series of the default model', () => {
    expect(nodeSeries(image(), models, 'dream')).toBe('seedream')
    expect(nodeSeries(image(), models, 'old')).toBe('openai')
    expect(nodeSeries(image({ modelId: 'gone' }), models, 'dream')).toBe('openai')
    expect(nodeSeries(node('n', 'text-display'), models)).toBeUndefined()
  })

  test('featured films are offered together, others by series', () => {
    const film = (fields = {}) => node('v', 'ai-video-minimax', fields)
    const offered = (fields = {}) => {
      const { choices, model } = nodeModel(film(fields), models, 'dance')
      return [ids(choices), model?.id]
    }
    const featured = ['h3', 'dance']
    expect(offered()).toEqual([featured, 'dance'])
    expect(offered({ modelId: 'h3' })).toEqual([featured, 'h3'])
    expect(offered({ modelId: 'veo-fast' })).toEqual([['veo', 'veo-fast'], 'veo-fast'])
    expect(offered({ data: { modelSeries: 'video-veo' } })).toEqual([['veo', 'veo-fast'], 'veo'])
    // Nothing of its series is on: it orders from no other by itself.
    expect(offered({ data: { modelSeries: 'video-sora' } })).toEqual([featured, undefined])
  })

  test('an own model stays a choice when it is no longer featured', () => {
    expect(ids(modelChoices(image(), models))).toEqual(['gpt'])
    expect(ids(modelChoices(image({ modelId: 'old' }), models))).toEqual(['gpt', 'old'])
    expect(nodeModel(image({ modelId: 'gone' }), models, 'dream').model?.id).toBe('gpt')
  })

  test('titles name the model until the user chose one', () => {
    expect(nodeTitle(image(), models, { image: 'dream' })).toBe('AI 生图 · Dream')
    expect(nodeTitle(image({ title: ' 海报 ' }), models, {})).toBe('海报')
    expect(nodeTitle(node('n', 'ai-chat'), models, {})).toBe('AI 对话')
  })

  test('switching the series resets what belonged to the old model', () => {
    const graph = graphOf(
      [
        image({ modelId: 'gpt', assetId: 'x', error: '坏', data: { quantity: 2 } }),
        node('next', 'ai-image-flux', { status: 'ready' }),
      ],
      [['n.images', 'next.reference']],
    )
    const switched = switchNodeSeries(graph, 'n', 'image', 'seedream', models)
    expect(nodeOf(switched, 'n')).toMatchObject({
      kind: 'ai-image-seedream',
      title: 'AI 生图 · Seedream',
      modelId: 'dream',
      status: 'stale',
      error: undefined,
      data: { quantity: 2, modelSeries: 'seedream', resolution: '2K', maskCapable: false },
    })
    expect(switched.links).toEqual(graph.links)
    expect(nodeOf(switched, 'next').status).toBe('stale')
    const video = graphOf([node('v', 'ai-video-minimax', { title: '镜头 3' })])
    const dance = switchNodeSeries(video, 'v', 'video', 'seedance-2.5', models, 'h3')
    expect(nodeOf(dance, 'v')).toMatchObject({
      kind: 'ai-video-dreamina',
      title: '镜头 3',
      modelId: 'dance',
    })
  })

  test.each([
    ['running', { status: 'running' }],
    ['with a request', { data: { requestId: 'r' } }],
    ['of that series', { modelId: 'dream' }],
  ])('a node %s stays as it is', (_, fields) => {
    const graph = graphOf([image(fields)])
    expect(switchNodeSeries(graph, 'n', 'image', 'seedream', models)).toBe(graph)
  })
})
