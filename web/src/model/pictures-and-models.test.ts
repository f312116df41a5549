import { expect, test } from 'vitest'
import { isOnScreen, thumbnailWidth } from './media/thumbnails'
import {
  imagePrice,
  isEnhanceModel,
  isSpecialEditModel,
  offeredAspects,
  pickAspect,
  pickResolution,
} from './models/traits'
import { newId } from './new-id'
import { reuseEqual } from './reuse'

test('a thumbnail is sharp enough and smaller than the picture', () => {
  const shown = (sourceWidth: number) => ({
    width: 300,
    height: 200,
    sourceWidth,
    sourceHeight: sourceWidth / 1.5,
  })
  expect(thumbnailWidth(shown(4000), 1, 2)).toBe(1024)
  expect(thumbnailWidth(shown(4000), 0.1, 1)).toBe(128)
  expect(thumbnailWidth(shown(400), 1, 2)).toBeUndefined()
  expect(thumbnailWidth(shown(4000), 10, 1)).toBeUndefined()
  const tall = { width: 300, height: 300, sourceWidth: 1000, sourceHeight: 4000 }
  expect(thumbnailWidth(tall, 1, 1)).toBe(2048)
  expect(thumbnailWidth(tall, 1, 1, 'contain')).toBe(512)
})

test('pictures load when they come within reach of the stage', () => {
  const item = { x: 0, y: 0, width: 100, height: 100 }
  const stage = { width: 800, height: 600 }
  expect(isOnScreen(item, { x: 900, y: 0, scale: 1 }, stage)).toBe(true)
  expect(isOnScreen(item, { x: 961, y: 0, scale: 1 }, stage)).toBe(false)
  expect(isOnScreen(item, { x: -300, y: 0, scale: 1 }, stage)).toBe(false)
  expect(isOnScreen(item, { x: -300, y: 0, scale: 1 }, stage, true)).toBe(true)
  expect(isOnScreen(item, { x: 0, y: 0, scale: 1 }, { width: 0, height: 600 })).toBe(false)
  expect(isOnScreen({ ...item, visible: false }, { x: 0, y: 0, scale: 1 }, stage, true)).toBe(false)
})

test('resolutions and prices of a model', () => {
  const model = { id: 'm', label: 'M', resolutions: ['2K', '4K'], defaultResolution: '1K' }
  expect(pickResolution(model, '4K')).toBe('4K')
  expect(pickResolution(model, '8K')).toBe('4K')
  expect(pickResolution(model, '1K')).toBe('2K')
  expect(pickResolution(undefined, '8K')).toBe('1K')
  expect(
    imagePrice({ ...model, imagePricesYuan: { '2K': 0.2 }, pricePerImageYuanMin: 1 }, '4K'),
  ).toBeNull()
  expect(imagePrice({ ...model, imagePricesYuan: {}, pricePerImageYuanMin: 1 }, '4K')).toBe(1)
})

test.each<[string, string[] | undefined, string[], Record<string, string>]>([
  ['any', undefined, ['自动', '1:1'], { '21:9': '21:9', '7:5': '7:5' }],
  [
    'three',
    ['1024:1024', '1792:1024', '1024:1792'],
    ['自动', '1:1', '16:9 · 横版', '16:9 · 竖版'],
    { auto: 'auto', '16:9': '16:9', '21:9': '16:9', '2:3': '9:16', '5:4': '1:1' },
  ],
  ['none', [], ['自动'], { auto: 'auto', '16:9': 'auto' }],
])('a card offers the shapes of a model that makes %s', (_, shapes, offered, picked) => {
  const model = { id: 'm', shapes }
  const labels = offeredAspects(model).map(({ label }) => label)
  expect(shapes ? labels : labels.slice(0, 2)).toEqual(offered)
  for (const [wanted, made] of Object.entries(picked)) expect(pickAspect(model, wanted)).toBe(made)
})

test('models that only enlarge, or do one kind of edit', () => {
  const adai = (upstreamModelId: string) => ({
    id: 'x',
    label: '',
    protocol: 'adai-v3-async-image',
    upstreamModelId,
  })
  for (const id of ['fun32', 'FUN-32', 'adai-fun-32', '32'])
    expect(isEnhanceModel(adai(id))).toBe(true)
  for (const id of ['132', 'adai-32', 'fun320']) expect(isEnhanceModel(adai(id))).toBe(false)
  expect(isSpecialEditModel({ id: 'x', label: '', protocol: 'fal-ai-clarity' })).toBe(true)
  expect(isSpecialEditModel({ id: 'x', providerProtocol: 'dashscope-image-inpaint' })).toBe(true)
  expect(isSpecialEditModel({ id: 'x', label: '', protocol: 'openai-v1-images-generations' })).toBe(
    false,
  )
})

test('ids are random UUIDs of version 4', () => {
  const ids = Array.from({ length: 50 }, newId)
  for (const id of ids)
    expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)
  expect(new Set(ids).size).toBe(50)
})

test('a value read again keeps every part that says the same', () => {
  const before = {
    nodes: [
      { id: 'a', x: 1, gone: undefined },
      { id: 'b', x: 1 },
    ],
    view: { x: 0, y: 0 },
  }
  expect(
    reuseEqual(before, {
      view: { y: 0, x: 0 },
      nodes: [
        { x: 1, id: 'a' },
        { x: 1, id: 'b' },
      ],
    }),
  ).toBe(before)
  const after = reuseEqual(before, {
    nodes: [
      { id: 'b', x: 1 },
      { id: 'a', x: 2 },
    ],
    view: { x: 0 },
  })
  expect(after.nodes[0]).toBe(before.nodes[1])
  expect(after).toEqual({
    nodes: [
      { id: 'b', x: 1 },
      { id: 'a', x: 2 },
    ],
    view: { x: 0 },
  })
  expect(reuseEqual([1, 2], [1])).toEqual([1])
  expect(reuseEqual({ a: null }, { a: undefined })).toEqual({})
})
