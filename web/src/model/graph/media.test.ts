import { expect, test } from 'vitest'
import { newAudioEdit } from '../media/audio-edit'
import { marksOf, pixelAt } from '../nodes/image-marks'
import { graphOf, node, nodeOf } from '../sample-graph'
import { updateNode } from './edit'
import { applyAudioEdit, cropImage, replaceImage } from './media'
import { cropOf } from './versions'

const size = { width: 40, height: 30 }

test('a new version takes the place of its picture, also on a card that showed what arrived', () => {
  const graph = graphOf(
    [
      node('a', 'image-display', { assetId: 'x', assetIds: ['x', 'y'], activeIndex: 0 }),
      node('b', 'image-display', { data: { followInput: true } }),
      node('ai', 'ai-image-openai', { status: 'ready' }),
    ],
    [
      ['a.outputs', 'b.images'],
      ['b.output', 'ai.reference'],
    ],
  )
  const cropped = replaceImage(graph, 'b', 'y', 'z', size)
  expect(nodeOf(cropped, 'b')).toMatchObject({
    assetIds: ['x', 'z'],
    activeIndex: 1,
    imageVersions: [['y', 'z']],
    data: { followInput: false, sourceWidth: 40, sourceHeight: 30 },
  })
  expect(nodeOf(cropped, 'ai').status).toBe('stale')
  expect(replaceImage(cropped, 'b', 'y', 'q', size)).toBe(cropped)
})

test('wires that carry one picture of a stack follow its new version, but for an expansion of the old one', () => {
  const graph = graphOf(
    [
      node('stack', 'image-display', { assetIds: ['x', 'y'] }),
      node('ai', 'ai-image-openai'),
      node('wide', 'image-expand', { data: { editOriginalId: 'x' } }),
      node('new', 'image-expand'),
    ],
    [
      ['stack.output', 'ai.source'],
      ['stack.output', 'wide.source'],
      ['stack.output', 'new.source'],
      ['stack.output', 'ai.reference'],
    ],
  )
  const pins = ['x', 'x', 'x', 'y']
  const links = graph.links.map((link, i) => ({ ...link, pinnedImageAssetId: pins[i] }))
  const cropped = replaceImage({ ...graph, links }, 'stack', 'x', 'z', size)
  expect(cropped.links.map(link => link.pinnedImageAssetId)).toEqual(['z', 'x', 'z', 'y'])
})

test('a cropped result becomes whole again, and never what the result was made of', () => {
  const data = { editOriginalId: 'photo' }
  const made = { data, assetId: 'made', assetIds: ['made'], imageVersions: [['photo', 'made']] }
  const graph = graphOf([node('n', 'image-display', made)])
  const frame = { x: 5, y: 5, width: 20, height: 10 }
  const cropped = cropImage(graph, 'n', 'made', { ...frame, assetId: 'c', sourceAssetId: 'made' })
  expect(cropOf(nodeOf(graph, 'n'), 'made')).toBeUndefined()
  expect(cropOf(nodeOf(cropped, 'n'), 'c')).toMatchObject({ ...frame, sourceAssetId: 'made' })
  const whole = { x: 0, y: 0, ...size, assetId: 'made', sourceAssetId: 'made' }
  const restored = nodeOf(cropImage(cropped, 'n', 'c', whole), 'n')
  expect(restored).toMatchObject({
    assetIds: ['made'],
    imageCrops: [],
    data: { sourceWidth: 40, sourceHeight: 30 },
  })
})

test('an edited sound is stored in its node or in a copy, which is made once', () => {
  const edit = newAudioEdit('s', 3)
  const graph = graphOf([
    node('a', 'audio-display', {
      title: '旁白',
      transcript: '旧',
      sourceNodeId: 'tts',
      x: 999_900,
    }),
  ])
  expect(nodeOf(applyAudioEdit(graph, 'a', edit), 'a')).toMatchObject({
    assetId: 's',
    assetIds: ['s'],
    audioEdit: edit,
    transcript: undefined,
    outputRevision: 1,
  })
  const several = updateNode(graph, 'a', item => ({ ...item, assetIds: ['r', 's'] }))
  expect(nodeOf(applyAudioEdit(several, 'a', edit), 'a')).toMatchObject({
    assetIds: ['r', 's'],
    activeIndex: 1,
  })
  expect(nodeOf(applyAudioEdit(several, 'a', edit, 'b'), 'b').assetIds).toEqual(['s'])
  const copied = applyAudioEdit(graph, 'a', edit, 'b')
  expect(nodeOf(copied, 'a')).toBe(nodeOf(graph, 'a'))
  expect(nodeOf(copied, 'b')).toMatchObject({ title: '旁白 · 编辑', x: 1_000_000, audioEdit: edit })
  expect(nodeOf(copied, 'b').sourceNodeId).toBeUndefined()
  expect(applyAudioEdit(copied, 'a', newAudioEdit('s', 2), 'b').nodes).toHaveLength(2)
  expect(() => applyAudioEdit(graph, 'gone', edit)).toThrow('音频节点已不存在')
})

test('marks are pixels of the picture as it lies in its frame', () => {
  const frame = { x: 10, y: 10, width: 200, height: 100 }
  const square = { width: 1000, height: 1000 }
  expect(pixelAt({ x: 110, y: 60 }, frame, square)).toEqual({ x: 500, y: 500 })
  expect(pixelAt({ x: 160, y: 110 }, frame, square)).toEqual({ x: 999, y: 999 })
  expect(pixelAt({ x: 40, y: 60 }, frame, square)).toBeUndefined()
})

test('a picture has its own marks, and what is no mark is left out', () => {
  const mark = { id: '1', assetId: 'x', x: 1, y: 2, label: '茶' }
  const marks = [mark, { ...mark, assetId: 'y' }, { ...mark, x: 1.5 }, null]
  const card = node('a', 'image-display', { data: { localImageMarks: JSON.stringify(marks) } })
  expect(marksOf(card, 'x')).toEqual([mark])
  expect(marksOf(node('b', 'image-display', { data: { localImageMarks: '{' } }), 'x')).toEqual([])
})
