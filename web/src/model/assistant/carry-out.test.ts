import { expect, test } from 'vitest'
import { newId } from '../new-id'
import { graphOf, node, nodeOf } from '../sample-graph'
import { applyWorkflow } from './apply'
import { comparisonPair, cropForWorkflow, withCrops } from './crops'
import { photoId, watercolour } from './recorded-replies'
import { parseWorkflowReply } from './reply'
import { runSequence } from './run-sequence'

const graph = graphOf([
  node(photoId, 'image-display', {
    assetIds: ['a', 'b'],
    activeIndex: 1,
    data: { sourceWidth: 800, sourceHeight: 600 },
  }),
])
const reply = parseWorkflowReply(watercolour)

test('a crop becomes a card, and the reply works on it', async () => {
  const asked: unknown[] = []
  const progress: string[] = []
  const crops = await cropForWorkflow(graph, reply.crops, {
    crop: async (assetId, rect) => {
      asked.push([assetId, rect.width])
      return { assetId: 'left', width: 400, height: 600 }
    },
    origin: { x: 10, y: 20 },
    newId,
    onProgress: text => progress.push(text),
  })
  // The first picture of a card is the one on top.
  expect([asked, progress]).toEqual([[['b', 0.5]], ['正在裁切素材 1/1…']])
  const data = { sourceWidth: 400, sourceHeight: 600 }
  const title = '取自图像展示（第 2 张）'
  expect(crops.nodes).toMatchObject([{ x: 10, y: 20, title, assetId: 'left', data }])

  const cropped = { ...graph, nodes: [...graph.nodes, ...crops.nodes] }
  const rest = withCrops(reply, crops.aliases)
  const offered = { models: [{ id: 'gpt', series: 'openai' }], modelDefaults: {} }
  const applied = applyWorkflow(cropped, rest, { offered, origin: { x: 0, y: 0 }, newId })
  expect(applied.graph.links[0].from.nodeId).toBe(crops.nodes[0].id)
  expect(nodeOf(applied.graph, applied.run[0]).x).toBeGreaterThan(crops.nodes[0].x)
  expect(comparisonPair(cropped, rest.comparisons[0])).toEqual([
    { assetId: 'b', label: '图像 1', width: 800, height: 600 },
    { assetId: 'left', label: '图像 2', width: 400, height: 600 },
  ])
})

test('pictures that are gone are not cut or compared', async () => {
  const options = { crop: () => Promise.reject(), origin: { x: 0, y: 0 }, newId }
  const [crop] = reply.crops
  await expect(cropForWorkflow(graph, [{ ...crop, assetIndex: 2 }], options)).rejects.toThrow(
    '裁切素材已失效或画布中没有可用图像',
  )
  const compare = (sourceAssetIndex: number, resultAssetIndex: number) => () =>
    comparisonPair(graph, {
      sourceNodeId: photoId,
      resultNodeId: photoId,
      sourceAssetIndex,
      resultAssetIndex,
    })
  expect(compare(0, 2)).toThrow('比较图片已失效或画布中没有可用图像')
  expect(compare(1, 1)).toThrow('请选择两张不同的图片进行比较')
})

test('nodes run one after another until one fails or the user stops', async () => {
  const run = async (fails?: string, stopsAfter?: string) => {
    const controller = new AbortController()
    const steps: string[] = []
    const done = runSequence(['a', 'b', 'c'], {
      signal: controller.signal,
      beforeEach: (id, index) => void steps.push(`${index}${id}`),
      runNode: async id => {
        steps.push(id)
        if (id === stopsAfter) controller.abort()
        return id === fails ? { ok: false, error: '余额不足' } : { ok: true }
      },
    })
    const error = await done.then(
      () => '',
      ({ message, name }) => (name === 'Error' ? message : name),
    )
    return [steps.join(' '), error]
  }
  expect(await run()).toEqual(['0a a 1b b 2c c', ''])
  expect(await run('b')).toEqual(['0a a 1b b', '余额不足'])
  expect(await run(undefined, 'a')).toEqual(['0a a', 'AbortError'])
})
