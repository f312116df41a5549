import { describe, expect, test } from 'vitest'
import type { ModelEntry } from '../models/catalog'
import { newId } from '../new-id'
import { graphOf, node } from '../sample-graph'
import { tryWorkflow } from './apply'
import type { OfferedModels } from './offered-models'
import { type PlanStep, planStatus, planSteps, planTitle, quoteCost } from './plan'
import { groupId, noteId, otherId, photoId, poster, tidied, watercolour } from './recorded-replies'
import { parseWorkflowReply } from './reply'

const madeId = '55555555-5555-4555-8555-555555555555'
const made = (data = {}) =>
  node(madeId, 'ai-image-openai', {
    title: '封面',
    prompt: '山',
    modelId: 'gpt',
    data: { resolution: '2K', quantity: 3, aspectRatio: '16:9', ...data },
  })
const photo = node(photoId, 'image-display', { assetId: 'photo' })
const graph = graphOf([photo, made(), node(otherId, 'text-display')], [], {
  notes: [{ id: noteId, x: 0, y: 0, width: 100, text: '旧' }],
  groups: [{ id: groupId, memberIds: [otherId, noteId] }],
})

const parse = (answer: string | object) =>
  parseWorkflowReply(
    typeof answer === 'string' ? answer : JSON.stringify({ reply: '好', ...answer }),
  )
const apply = (answer: string | object, offered: OfferedModels, before = graph) =>
  tryWorkflow(before, parse(answer), { offered, origin: { x: 0, y: 0 }, newId })

/** Models without resolutions take any. */
const free = {
  models: [{ id: 'gpt-image-2' }, { id: 'gpt' }, { id: 'h3', mediaKind: 'video' as const }],
  modelDefaults: { image: 'gpt-image-2' },
}
const stepsOf = (answer: string | object) => planSteps(parse(answer), apply(answer, free), free)

test.each<[string, string | object, string[]]>([
  [
    'a poster and a film',
    poster,
    [
      '设置 4 个节点，连接 3 条线',
      '生成 · 海报 · 2 张 · 3:4 · 2K\n清晨的咖啡店，木桌上一杯拿铁',
      '生成 · 短片 · 参考“海报结果”\n镜头缓缓推近',
    ],
  ],
  [
    'a crop',
    watercolour,
    [
      '裁切 1 份素材',
      '设置 1 个节点，连接 1 条线',
      '生成 · 水彩 · 1 张 · 参考“图像展示”\n水彩风格',
      '打开图像对比',
    ],
  ],
  [
    'tidying up',
    tidied,
    [
      '设置 1 个节点，删除 1 个节点，更新备注，更新分组，删除 1 条备注，删除 1 个分组，调整连线样式',
    ],
  ],
  [
    'words that go into the prompts',
    {
      nodes: [
        { id: 'style', kind: 'text-display', prompt: '水墨' },
        { id: 'a', kind: 'ai-image-openai', prompt: '山' },
        { id: photoId, kind: 'image-display' },
      ],
      links: [
        { from: { nodeId: 'style', portId: 'output' }, to: { nodeId: 'a', portId: 'prompt' } },
        { from: { nodeId: photoId, portId: 'output' }, to: { nodeId: 'a', portId: 'reference' } },
      ],
      run: ['a'],
    },
    ['设置 2 个节点，连接 1 条线', '生成 · 任务 1 · 1 张 · 参考“图像展示”\n山\n水墨'],
  ],
  ['a node as it stands', { run: [madeId] }, ['生成 · 封面 · 3 张 · 16:9 · 2K\n山']],
  [
    'a node without a name',
    { run: ['n'], nodes: [{ id: 'n', kind: 'ai-tts', prompt: '早' }] },
    ['设置 1 个节点', '生成 · 任务 1 · 音色“温暖闺蜜”\n早'],
  ],
  ['words alone', {}, []],
])('the steps of %s', (_, answer, labels) => {
  const steps = stepsOf(answer)
  expect(steps.map(({ label }) => label)).toEqual(labels)
  expect(steps.every(({ status }) => status === 'waiting')).toBe(true)
})

test.each([
  ['output', '第 2 张'],
  ['outputs', '3 张'],
])('a plan tells that the %s of a stack brings %s', (portId, count) => {
  const fields = { title: '陶器', assetIds: ['a', 'b', 'c'], activeIndex: 1 }
  const stack = node(photoId, 'image-display', fields)
  const answer = {
    run: ['n'],
    nodes: [{ id: 'n', kind: 'ai-image-openai', prompt: '摆在同一张桌上' }],
    links: [{ from: { nodeId: photoId, portId }, to: { nodeId: 'n', portId: 'reference' } }],
  }
  const label = planSteps(parse(answer), apply(answer, free, graphOf([stack])), free).at(-1)?.label
  expect(label).toContain(`参考“陶器（${count}）”`)
})

test('a plan tells which picture of a stack is taken out for it', () => {
  const fields = { title: '陶器', assetIds: ['a', 'b', 'c'], activeIndex: 2 }
  const answer = {
    run: ['n'],
    crops: [
      { id: 'b', sourceNodeId: photoId, assetIndex: 2, rect: { x: 0, y: 0, width: 1, height: 1 } },
    ],
    nodes: [{ id: 'n', kind: 'ai-image-openai', prompt: '换成白色背景' }],
    links: [{ from: { nodeId: 'b', portId: 'output' }, to: { nodeId: 'n', portId: 'reference' } }],
  }
  const stack = graphOf([node(photoId, 'image-display', fields)])
  const label = planSteps(parse(answer), apply(answer, free, stack), free).at(-1)?.label
  expect(label).toContain('参考“陶器（第 2 张）”')
})

test('a frame of a film is one picture, whatever versions lie on its card', () => {
  const fields = { title: '镜头一', assetIds: ['film', 'older'], frameAssetId: 'frame' }
  const answer = {
    run: ['n'],
    crops: [{ id: 'c', sourceNodeId: photoId, rect: { x: 0, y: 0, width: 1, height: 1 } }],
    nodes: [{ id: 'n', kind: 'ai-image-openai', prompt: '换成夜晚' }],
    links: [
      { from: { nodeId: 'c', portId: 'output' }, to: { nodeId: 'n', portId: 'reference' } },
      { from: { nodeId: photoId, portId: 'frame' }, to: { nodeId: 'n', portId: 'reference' } },
    ],
  }
  const film = graphOf([node(photoId, 'video-display', fields)])
  const label = planSteps(parse(answer), apply(answer, free, film), free).at(-1)?.label
  expect(label).toContain('参考“镜头一”')
})

test('a plan names the size and the shape that are ordered, whatever a card has stored', () => {
  const model = {
    id: 'gpt',
    series: 'openai',
    resolutions: ['1K'],
    defaultResolution: '1K',
    shapes: ['1:1', '3:2'],
  }
  const offered = { models: [model], modelDefaults: {} }
  const answer = { run: [madeId] }
  const [{ label }] = planSteps(parse(answer), apply(answer, offered), offered)
  expect(label).toBe('生成 · 封面 · 3 张 · 3:2 · 1K\n山')
})

test('a plan promises no other shape for a film than that of its first frame', () => {
  const providerProtocol = 'minimax-v2-video-generation'
  const model = {
    id: 'h3',
    mediaKind: 'video' as const,
    providerProtocol,
    shapes: ['16:9', '9:16'],
  }
  const offered = { models: [model], modelDefaults: {} }
  const answer = {
    run: ['v'],
    nodes: [{ id: 'v', kind: 'ai-video-minimax', prompt: '海浪', aspectRatio: '9:16' }],
    links: [{ from: { nodeId: photoId, portId: 'output' }, to: { nodeId: 'v', portId: 'image' } }],
  }
  const label = planSteps(parse(answer), apply(answer, offered), offered).at(-1)?.label
  expect(label).toBe('生成 · 任务 1 · 参考“图像展示”\n海浪')
})

test('a wire that makes room for new words is told', () => {
  const words = node(otherId, 'text-display', { prompt: '白天' })
  const before = graphOf([words, made()], [[`${otherId}.output`, `${madeId}.prompt`]])
  const answer = {
    nodes: [{ id: madeId, kind: 'ai-image-openai', prompt: '夜景', modelId: 'gpt-image-2' }],
  }
  const [{ label }] = planSteps(parse(answer), apply(answer, free, before), free)
  expect(label).toBe('设置 1 个节点，移除 1 条连线')
})

test('a long label is cut', () => {
  const nodes = [
    {
      id: 'n',
      kind: 'ai-image-openai',
      title: '字'.repeat(120),
      prompt: '山'.repeat(200),
      resolution: 'x'.repeat(50),
    },
  ]
  const [, { label }] = stepsOf({ nodes, run: ['n'] })
  expect(label).toHaveLength(160)
  expect(label).toContain(`生成 · ${'字'.repeat(36)} · 1 张`)
  expect(planTitle(parse(poster))).toBe('咖啡店海报与短片')
  expect(planTitle(parse(tidied))).toBe('画布操作')
})

test.each<[string, PlanStep['status'][], Parameters<typeof planStatus>[1]?]>([
  ['待确认', ['waiting'], { isAwaiting: true }],
  ['执行失败', ['done', 'failed']],
  ['已停止', ['done', 'stopped', 'waiting']],
  ['执行已中断', ['done', 'running']],
  ['已完成 1/3 步', ['done', 'running', 'waiting'], { isActive: true }],
  ['已完成', ['done', 'done']],
  ['已中断', ['done', 'waiting']],
  ['未执行', ['waiting', 'waiting']],
])('a plan is “%s”: %j', (expected, statuses, turn) => {
  const steps = statuses.map((status, n) => ({ id: String(n), label: '', status }))
  expect(planStatus({ title: '', steps }, turn)).toBe(expected)
})

describe('cost', () => {
  const models: ModelEntry[] = [
    {
      id: 'gpt',
      label: 'GPT',
      series: 'openai',
      defaultResolution: '1K',
      resolutions: ['1K', '2K', '4K'],
      imagePricesYuan: { '1K': 0.24, '2K': 0.5, '4K': null },
    },
    {
      id: 'free',
      label: '免费',
      series: 'qwen',
      imagePricesYuan: { '1K': 0 },
      resolutions: ['1K'],
    },
    { id: 'cheap', series: 'flux', imagePricesYuan: { '1K': 0.002 }, resolutions: ['1K'] },
    { id: 'unpriced', series: 'luma', pricePerImageYuanMin: 1 },
    { id: 'h3', mediaKind: 'video', imagePricesYuan: { '1K': 1 }, resolutions: ['1K'] },
  ]
  const offered = { models, modelDefaults: { image: 'gpt' } }
  const quote = (...nodes: object[]) => {
    const entries = nodes.map((fields, n) => ({
      id: `n${n}`,
      kind: 'ai-image-openai',
      prompt: '山',
      ...fields,
    }))
    const tried = apply({ nodes: entries, run: entries.map(({ id }) => id) }, offered)
    const { runs, amount } = quoteCost(tried, offered)
    return [...runs.map(({ label }) => label), amount]
  }

  test.each([
    [
      [{}, { quantity: 2, resolution: '2K' }],
      ['GPT · 1K · 1 张', 'GPT · 2K · 2 张', '预计 ¥1.24'],
    ],
    [[{ resolution: '4K' }], ['GPT · 4K · 1 张', '暂无法估价']],
    [[{ modelId: 'free' }], ['免费 · 1K · 1 张', '预计 ¥0.00']],
    [[{ modelId: 'cheap', quantity: 4 }], ['图像生成 · 1K · 4 张', '预计 < ¥0.01']],
    [
      [{}, { modelId: 'unpriced' }],
      ['GPT · 1K · 1 张', '图像生成 · 1 张', '暂无法估价 · 已知部分 ¥0.24'],
    ],
    [[{ kind: 'ai-video-minimax' }], ['视频生成 · 1K', '暂无法估价']],
    [[{ kind: 'ai-tts' }], ['语音合成 · 音色“温暖闺蜜”', '暂无法估价']],
  ])('%j', (nodes, expected) => expect(quote(...nodes)).toEqual(expected))

  test.each([
    ['as it stands', made(), 'GPT · 2K · 3 张', '预计 ¥1.50'],
    ['for layers', made({ imageOperation: 'layers' }), 'GPT · 2K · 拆分图层', '预计 ¥0.50 / 层'],
  ])('of a card %s', (_, card, label, amount) => {
    const tried = apply({ run: [madeId] }, offered, graphOf([card]))
    const quote = quoteCost(tried, offered)
    expect([quote.runs[0].label, quote.amount]).toEqual([label, amount])
  })

  test('of a selection is that of one picture, whatever the plan says', () => {
    const selection = {
      id: 's',
      assetId: 'mask',
      sourceAssetId: 'photo',
      name: '',
      width: 1,
      height: 1,
    }
    const masking = { selections: [selection], publishedSelectionId: 's' }
    const selected = graphOf(
      [photo, node('mask', 'mask-editor', masking), made()],
      [
        [`${photoId}.output`, 'mask.source'],
        ['mask.mask', `${madeId}.mask`],
      ],
    )
    const nodes = [{ id: madeId, kind: 'ai-image-openai', quantity: 4 }]
    const tried = apply({ nodes, run: [madeId] }, offered, selected)
    expect(quoteCost(tried, offered).amount).toBe('预计 ¥0.50')
  })
})
