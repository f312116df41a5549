import { describe, expect, test } from 'vitest'
import type { ModelCatalogView, ModelEntry } from '../models/catalog'
import { graphOf, node, nodeOf } from '../sample-graph'
import { type ImportedFile, importRefusal, nodeOfFile, takeFile } from './imports'
import { paletteNode } from './palette'

const file = (mimeType: string, more: Partial<ImportedFile> = {}): ImportedFile => ({
  name: '茶.png',
  assetId: 'new',
  mimeType,
  ...more,
})

describe('what a node refuses to take', () => {
  const model: ModelEntry = { id: 'm', mediaKind: 'image', maxReferenceImages: 4 }
  const graph = graphOf(
    [
      node('picture', 'image-display', { assetIds: ['p'] }),
      node('film', 'video-display'),
      node('sound', 'audio-display'),
      node('maker', 'ai-image-openai', { referenceAssetIds: ['a'] }),
    ],
    [['picture.output', 'maker.source']],
  )
  const into = (nodeId: string, types: string[], isUploaded = false) =>
    importRefusal(graph, { nodeId }, types, { isUploaded })

  test('another kind of file, or several', () => {
    expect(into('gone', ['image/png'])).toBe('目标节点已移除，已停止导入')
    expect(into('film', ['image/png'])).toBe('请选择视频文件')
    expect(into('film', ['', 'video/mp4'])).toBe('此节点只能导入一个文件，多选请使用“添加素材”')
    expect(into('film', ['']), 'the type may still turn out right').toBeUndefined()
    expect(into('film', [''], true)).toBe('请选择视频文件')
    expect(into('sound', ['video/webm']), 'it may hold no picture').toBeUndefined()
    expect(into('sound', ['video/webm'], true)).toBe('请选择音频文件')
  })

  test('more references than its model takes', () => {
    const target = { nodeId: 'maker', isReference: true }
    const types = ['image/png', 'image/png', 'image/png']
    expect(importRefusal(graph, target, types)).toBe('请先选择可用的生图模型')
    expect(importRefusal(graph, target, types, { model })).toBe(
      '当前模型最多接入 4 张图像，还可添加 2 张参考图',
    )
    expect(importRefusal(graph, target, types.slice(1), { model })).toBeUndefined()
  })
})

test('a file becomes the node that shows it', () => {
  const at = { x: 1, y: 2 }
  const picture = nodeOfFile(file('image/png', { width: 400, height: 200 }), 'n', at)
  expect(picture).toMatchObject({ kind: 'image-display', width: 332, height: 166, x: 1 })
  const film = nodeOfFile(file('video/mp4', { width: 1080, height: 1920 }), 'n', at)
  expect(film).toMatchObject({ kind: 'video-display', width: 280, height: 498 })
  const text = nodeOfFile(file('text/plain', { text: '好' }), 'n', at)
  expect(text).toMatchObject({ kind: 'file-link', width: 280, transcript: '好', status: 'ready' })
})

test('a file of another type takes the media wires of its node along', () => {
  const data = { mimeType: 'image/png' }
  const graph = graphOf(
    [node('file', 'file-link', { assetId: 'old', data }), node('view', 'image-display')],
    [['file.output', 'view.image']],
  )
  const target = { nodeId: 'file' }
  expect(takeFile(graph, target, file('image/png')).links).toHaveLength(1)
  const changed = takeFile(graph, target, file('audio/mpeg'))
  expect(changed.links).toEqual([])
  expect(nodeOf(changed, 'view').assetIds, 'it keeps what it showed').toEqual(['old'])
})

test('new nodes come with the default model of their kind', () => {
  const banana = { id: 'b', label: 'Nano Banana', series: 'nano-banana', defaultResolution: '2K' }
  const catalog: ModelCatalogView = {
    series: [],
    models: [{ id: 'o', series: 'openai' }, banana],
    assistantModels: {},
    modelDefaults: { image: 'b', chat: 'c' },
  }
  const make = (kind: 'ai-image-openai' | 'ai-chat' | 'ai-tts', from = catalog) =>
    paletteNode(kind, 'n', { x: 0, y: 0 }, from)
  expect(make('ai-image-openai')).toMatchObject({
    kind: 'ai-image-nano-banana',
    modelId: 'b',
    data: { modelSeries: 'nano-banana', resolution: '2K' },
  })
  expect(make('ai-chat').modelId).toBe('c')
  expect(make('ai-tts').modelId).toBeUndefined()
  expect(make('ai-image-openai', { ...catalog, models: [] })).toMatchObject({ width: 320 })
})
