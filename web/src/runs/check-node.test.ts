import { describe, expect, test } from 'vitest'
import type { ModelEntry } from '../model/models/catalog'
import { localEditData } from '../model/nodes/local-edit'
import { graphOf, node } from '../model/sample-graph'
import type { Box, DataflowNode } from '../model/types'
import { checkNodeRunnable } from './check-node'
import { buildGenerationForm, type FormMedia } from './generation-form'

const gpt: ModelEntry = {
  id: 'gpt-image-2',
  providerProtocol: 'openai-v1-images-generations',
  defaultResolution: '1K',
}
const seedream: ModelEntry = {
  id: 'seedream-5-5',
  providerProtocol: 'volcengine-seedream-image',
  maxReferenceImages: 2,
}
const wan: ModelEntry = { id: 'wan', resolutions: ['2K', '4K'], editsAt4K: false }
const h3: ModelEntry = {
  id: 'h3',
  mediaKind: 'video',
  providerProtocol: 'minimax-v2-video-generation',
  pictures: { least: 0, most: 9 },
}
const plainVideo: ModelEntry = { id: 'dance', mediaKind: 'video' }
const vidu: ModelEntry = { ...plainVideo, pictures: { least: 0, most: 6, references: 3 } }
const filmsByChat: ModelEntry = { ...plainVideo, pictures: { least: 0, most: 2, references: 2 } }

type Fields = Partial<DataflowNode>
/** A node with media wired into its ports: `inputs` names how many at which port. */
function wired(kind: 'ai-image-openai' | 'ai-video-minimax', fields: Fields, inputs: object) {
  const sources = Object.entries(inputs).flatMap(([port, count]) =>
    Array.from({ length: count }, (_, i) => {
      const id = `${port}${i}`
      const isVideo = port === 'reference-videos'
      return {
        port,
        source: node(id, isVideo ? 'video-display' : 'image-display', { assetId: id }),
      }
    }),
  )
  const own = node('n', kind, { prompt: '山', ...fields })
  return graphOf(
    [own, ...sources.map(({ source }) => source)],
    sources.map(({ port, source }) => [`${source.id}.output`, `n.${port}`]),
  )
}

/** With a mask that was painted for the source. */
function masked(fields: Fields) {
  const selection = { id: 's', name: '', assetId: 'm', sourceAssetId: 'p', width: 9, height: 9 }
  return graphOf(
    [
      node('n', 'ai-image-openai', { prompt: '山', ...fields }),
      node('photo', 'image-display', { assetId: 'p' }),
      node('mask', 'mask-editor', { selections: [selection], publishedSelectionId: 's' }),
    ],
    [
      ['photo.output', 'n.source'],
      ['photo.output', 'mask.source'],
      ['mask.mask', 'n.mask'],
    ],
  )
}

const image = (fields: Fields = {}, inputs = {}) => wired('ai-image-openai', fields, inputs)
const video = (fields: Fields = {}, inputs = {}) => wired('ai-video-minimax', fields, inputs)
const references = { data: { videoInputMode: 'references' } }

test.each([
  ['请填写提示词或接入文本', gpt, image({ prompt: ' ' })],
  [undefined, seedream, image({ prompt: '', data: { imageOperation: 'layers' } }, { source: 1 })],
  ['当前模型最多接入 2 张图像，当前为 3 张', seedream, image({}, { source: 1, reference: 2 })],
  [
    '扩图不能同时使用独立选区或图层拆分',
    gpt,
    image({ data: { operation: 'outpaint', imageOperation: 'layers' } }, { source: 1 }),
  ],
  ['请通过中转站使用', { ...gpt, refusal: '请通过中转站使用' }, image()],
  ['请先连接一张原图', gpt, image({ data: { operation: 'outpaint' } })],
  ['当前模型不支持扩图', { id: 'flux' }, image({ data: { operation: 'outpaint' } }, { source: 1 })],
  ['修改图片时不支持 4K', wan, image({ data: { resolution: '4K' } }, { reference: 1 })],
  [undefined, wan, image({ data: { resolution: '4K' } })],
  [undefined, gpt, masked({ data: { quantity: 3 } })],
  ['视频输入方式无效，请重新选择', h3, video({ data: { videoInputMode: 'x' } })],
  ['请切换到“多模态参考”模式后接入参考图像或参考视频', h3, video({}, { 'reference-images': 1 })],
  ['当前模型最多接入 3 个参考视频', h3, video(references, { 'reference-videos': 4 })],
  ['当前模型不支持参考视频，请断开它或更换模型', plainVideo, video({}, { 'reference-videos': 1 })],
  [
    '当前模型最多接入 1 个参考视频',
    { ...plainVideo, videoV1VideoReferenceField: 'video' },
    video({}, { 'reference-videos': 2 }),
  ],
  [
    '当前模型最多接入 2 张视频输入图像，当前为 3 张',
    plainVideo,
    video({}, { image: 1, 'last-frame': 1, 'reference-images': 1 }),
  ],
  ['只接入了尾帧', h3, video({}, { 'last-frame': 1 })],
  [undefined, h3, video(references, { 'last-frame': 1 })],
  ['把前两张图像用作首帧和尾帧', plainVideo, video({}, { 'reference-images': 2 })],
  ['把前两张图像用作首帧和尾帧', plainVideo, video({}, { image: 1, 'reference-images': 1 })],
  [undefined, plainVideo, video({}, { 'reference-images': 1 })],
  [undefined, plainVideo, video({}, { image: 1, 'last-frame': 1 })],
  ['或接入至少 3 张参考图像', vidu, video({}, { 'reference-images': 2 })],
  [undefined, vidu, video({}, { 'reference-images': 3 })],
  ['会把首帧也当作参考图', vidu, video({}, { image: 1, 'reference-images': 2 })],
  [undefined, filmsByChat, video({}, { 'reference-images': 2 })],
  ['只接入了尾帧', filmsByChat, video({}, { 'last-frame': 1, 'reference-images': 1 })],
  [
    '当前模型由图像生成视频，请先接入一张图像',
    { ...plainVideo, pictures: { least: 1, most: 1 } },
    video(),
  ],
  [undefined, h3, video(references, { image: 1, 'reference-images': 8, 'reference-videos': 3 })],
])('%s', (message, model, graph) => {
  const check = () => checkNodeRunnable(graph, graph.nodes[0], model)
  if (message) expect(check).toThrow(message)
  else expect(check).not.toThrow()
})

test('a wire that brings nothing is named before anything is paid', () => {
  const clip = node('clip', 'video-display', { assetId: 'v', title: '海浪' })
  const film = graphOf(
    [node('n', 'ai-video-minimax', { prompt: '山' }), clip],
    [['clip.frame', 'n.image']],
  )
  const check = (graph: typeof film, model: ModelEntry) => () =>
    checkNodeRunnable(graph, graph.nodes[0], model)
  expect(check(film, h3)).toThrow('接入“首帧”的“海浪”还没有提取当前帧')

  const empty = (data = {}) =>
    graphOf(
      [
        node('n', 'ai-image-openai', { prompt: '山', referenceAssetIds: ['own'], data }),
        node('card', 'image-display'),
      ],
      [['card.output', 'n.reference']],
    )
  expect(check(empty(), gpt)).toThrow('接入“参考图”的“图像展示”还没有内容')
  expect(check(empty({ imageMode: 'local' }), gpt), 'not asked for').not.toThrow()
})

describe('form', () => {
  /** What was drawn, by the names of the files. */
  const workOnPicture = (async (task: string) =>
    new Blob([task], { type: 'image/png' })) as unknown as FormMedia['workOnPicture']

  const asked: string[] = []

  async function formOf(
    graph: ReturnType<typeof image>,
    model: ModelEntry,
    type = 'video/webm',
    part?: Box,
  ) {
    asked.length = 0
    const media: FormMedia = {
      workOnPicture,
      measure: async () => ({ width: 40, height: 30 }),
      findSelected: async () => ({ x: 0.1, y: 0.2, width: 0.3, height: 0.5 }),
      async request(address) {
        asked.push(`${address}`)
        return new Response('x', { headers: { 'content-type': type } })
      },
      assetUrl: (id, options) => `/${id}${options?.part ? '?part' : ''}`,
      buildOutpaintFrame: async () => {
        const image = new Blob()
        return { image, mask: image, aspectRatio: '1:1' as const, instruction: '扩展' }
      },
    }
    const order = { requestId: 'id', part }
    const form = await buildGenerationForm(media, graph, graph.nodes[0], model, order)
    return [...form].map(([name, value]) => [
      name,
      value instanceof File ? `${value.name} ${value.type}` : value,
    ])
  }

  test('of an image node has its fields in order, the source before the references', async () => {
    const data = { quantity: 2, imageBackground: 'transparent', imageQuality: 'high' }
    const graph = image({ data }, { source: 1, reference: 2 })
    expect(await formOf(graph, gpt, 'image/jpeg')).toEqual([
      ['modelId', 'gpt-image-2'],
      ['clientRequestId', 'id'],
      ['prompt', '山'],
      ['imageBackground', 'transparent'],
      ['canvasEditMode', 'auto'],
      ['aspectRatio', 'auto'],
      ['resolution', '1K'],
      ['quantity', '2'],
      ['imageQuality', 'high'],
      ['referenceFiles', 'source0.jpg image/jpeg'],
      ['referenceFiles', 'reference0.jpg image/jpeg'],
      ['referenceFiles', 'reference1.jpg image/jpeg'],
    ])
    const withMask = await formOf(masked({ data: { quantity: 3 } }), gpt)
    expect(withMask.at(-1)).toEqual(['canvasNodeMask', 'mask.png image/png'])
    expect(withMask).toContainEqual(['quantity', '1'])
    expect(withMask, 'the shape of the source').toContainEqual(['aspectRatio', '40:30'])

    const crop = { x: 0, y: 0, width: 90, height: 20 }
    const framed = localEditData({ sourceAssetId: 'p', sourceWidth: 90, sourceHeight: 90, crop })
    const region = node('r', 'image-local-edit', { cropAssetId: 'source0', data: framed })
    const withRegion = { ...graph, nodes: [...graph.nodes, region] }
    const fields = await formOf(withRegion, gpt)
    expect(fields, 'the shape of the region').toContainEqual(['aspectRatio', '90:20'])
  })

  test.each([
    [{}, gpt, '山', ['p.png', 'mask.png']],
    [{ editMode: 'mask' }, gpt, '山', ['p.png', 'mask.png']],
    [{ editMode: 'markup' }, gpt, '标记覆盖的区域', ['selected-source.png']],
    [{ editMode: 'instruction' }, gpt, '左边起 10% 至 40%、从上边起 20% 至 70%', ['p.png']],
    [{}, seedream, '标记覆盖的区域', ['selected-source.png']],
  ])('tells of a selection as chosen: %o', async (data, model, words, files) => {
    const fields = await formOf(masked({ data }), model, 'image/png')
    expect(Object.fromEntries(fields).prompt).toMatch(new RegExp(`${words}.*`))
    const sent = fields.filter(([name]) => /referenceFiles|canvasNodeMask/.test(name))
    expect(sent.map(([, file]) => file)).toEqual(files.map(name => `${name} image/png`))
  })

  test('shows the same part of a photo and its mask, and all of a reference', async () => {
    const part = { x: 5, y: 5, width: 20, height: 10 }
    const graph = masked({ referenceAssetIds: ['own'] })
    const fields = await formOf(graph, gpt, 'image/png', part)
    expect(asked).toEqual(['/p?part', '/m?part', '/own'])
    expect(fields).toContainEqual(['aspectRatio', '20:10'])
  })

  test('asks for a transparent ground in words where a model knows no other way', async () => {
    const qwen = { id: 'qwen-image-2.1', providerProtocol: 'openai-v1-images-generations' }
    const graph = image({ data: { imageBackground: 'transparent' } })
    expect(Object.fromEntries(await formOf(graph, qwen)).prompt).toMatch(/^山\n.*透明/)
  })

  test('for layers needs no prompt', async () => {
    const data = { imageOperation: 'layers', layerMaxImages: 12 }
    const fields = Object.fromEntries(await formOf(image({ prompt: '', data }), seedream))
    expect(fields).toMatchObject({
      prompt: '识别并拆分图片中的主要元素',
      imageOperation: 'layers',
      layerMaxImages: '12',
    })
  })

  test('of an enlarged picture tells a model without masks what to do', async () => {
    const fields = await formOf(image({ data: { operation: 'outpaint' } }, { source: 1 }), seedream)
    expect(fields[2]).toEqual(['prompt', '扩展\n山'])
    expect(fields.at(-1)).toEqual(['referenceFiles', 'frame.png image/png'])
  })

  test('of a video node sends what its mode takes', async () => {
    const inputs = { image: 1, 'last-frame': 1 }
    const own = { videoQuality: '2K', quantity: 2 }
    expect((await formOf(video({ data: own }, inputs), h3)).slice(-5)).toEqual([
      ['quantity', '1'],
      ['videoInputMode', 'frames'],
      ['videoQuality', '2K'],
      ['referenceFiles', 'image0.png image/png'],
      ['referenceFiles', 'last-frame0.png image/png'],
    ])
    const films = { 'reference-images': 1, 'reference-videos': 1 }
    expect((await formOf(video(references, films), h3)).slice(-3)).toEqual([
      ['videoInputMode', 'references'],
      ['referenceFiles', 'reference-images0.png image/png'],
      ['referenceVideos', 'reference-videos0.webm video/webm'],
    ])
    const plain = await formOf(video({ data: own }, { 'reference-videos': 1 }), plainVideo)
    expect(plain.slice(-2)).toEqual([
      ['videoInputMode', 'frames'],
      ['videoReference', 'reference-videos0.webm video/webm'],
    ])
    const both = { image: 1, 'last-frame': 1, 'reference-images': 1 }
    const modes = [{ 'reference-images': 1 }, { 'reference-images': 2 }, both].map(
      async pictures => {
        const fields = await formOf(video({}, pictures), plainVideo)
        return Object.fromEntries(fields).videoInputMode
      },
    )
    expect(
      await Promise.all(modes),
      'one begins the film, and more may follow both frames',
    ).toEqual(['frames', 'references', 'frames'])
    await expect(formOf(video(references, films), h3, 'audio/mpeg')).rejects.toThrow(
      '视频参考端口只接受视频文件',
    )
  })
})
