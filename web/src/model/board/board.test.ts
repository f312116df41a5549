import { expect, test } from 'vitest'
import type { BoardItem } from '../document/board-schema'
import type { CanvasDocument } from '../types'
import { type Board, boardOf, emptyBoard, removeLayers, withBoard } from './board'
import { expandTo } from './expansion'
import { type BoardModel, largestResolution, referenceRefusal, suits } from './modules'
import { type EditRegion, editArea, isUnnamed, precisionRequest } from './regions'
import { addPath, extendPath, type MaskPath, selectArea, selectMask } from './selection'

const picture = (fields: Partial<BoardItem> = {}): BoardItem => ({
  ...{ id: 'a', assetId: 'f', kind: 'image', visible: true },
  ...{ x: 0, y: 0, width: 500, height: 400, sourceWidth: 1000, sourceHeight: 800 },
  ...fields,
})

const path = (fields: Partial<MaskPath>): MaskPath => ({
  ...{ id: 'p', mode: 'add', shape: 'polygon', size: 32, points: [] },
  ...fields,
})

test('a selection is as large as all that was added, at least 16 pixels and inside the picture', () => {
  const area = selectArea(picture(), { x: 990.4, y: 100.5, width: 30, height: 4 })
  expect(area).toMatchObject({
    selection: { x: 984, y: 100, width: 16, height: 16 },
    selectionBase: 'rect',
  })
  const dab = path({ shape: 'brush', size: 40, points: [{ x: 500, y: 10 }] })
  const drawn = addPath(picture(), dab)
  expect(drawn).toMatchObject({
    selection: { x: 480, y: 0, width: 40, height: 30 },
    selectionBase: 'empty',
  })
  const taken = addPath(drawn, path({ mode: 'subtract', points: [{ x: 0, y: 0 }] }))
  expect(taken.selection).toEqual(drawn.selection)
  expect(taken.maskPaths).toHaveLength(2)
  expect(addPath(picture(), path({ mode: 'subtract' })).maskPaths).toBeUndefined()

  const mask = { selection: { x: 10, y: 10, width: 50, height: 50 }, rasterMaskAssetId: 'm' }
  // A base rectangle would be painted over the outline.
  expect(selectMask(area, mask)).toMatchObject({ selectionBase: 'empty', rasterMaskAssetId: 'm' })
  expect(selectMask(area, { selection: null, rasterMaskAssetId: null }).selection).toBeUndefined()
  expect(extendPath([{ x: 0, y: 0 }], { x: 1, y: 1 })).toHaveLength(1)
  expect(extendPath([{ x: 0, y: 0 }], { x: 2, y: 0 })).toHaveLength(2)
})

test('a request names each region, and is about the box around all of them', () => {
  const region = (label: string, instruction: string, x: number): EditRegion => ({
    ...{ id: label, label, instruction },
    box: { x, y: 0, width: 20, height: 20 },
  })
  const editRegions = [region('花瓶', '换成蓝色', 0), region('对象 2', '', 100)]
  expect(precisionRequest(editRegions, ' 暖光 ')).toBe(
    '1. 花瓶：换成蓝色\n2. 对象 2：按整体要求修改\n暖光',
  )
  expect(
    ['', '未识别内容', '区域 12', '主体'].every(label => isUnnamed(region(label, '', 0))),
  ).toBe(true)
  expect(isUnnamed(region('主体建筑', '', 0))).toBe(false)
  expect(editArea(picture({ editRegions }))).toEqual({ x: 0, y: 0, width: 120, height: 20 })
  expect(editArea(picture())).toEqual({ x: 0, y: 0, width: 1000, height: 800 })
})

test('each module offers the models that can do its work', () => {
  const cases: [BoardModel, string][] = [
    [{ id: 'gpt-image-2' }, 'precision expand'],
    [{ id: 'gpt-image-25' }, 'expand'],
    [{ id: 'a', localEditEnabled: true, maxReferenceImages: 0 }, 'precision'],
    [{ id: 'gpt-image-2', localEditEnabled: false }, 'expand'],
    [{ id: 'gpt-image-2', canvasEnabled: false }, ''],
    [{ id: 'gpt-image-2', mediaKind: 'video' }, ''],
    [{ id: 'a', protocol: 'dashscope-image-inpaint' }, 'precision'],
    [{ id: 'a', protocol: 'dashscope-image-outpaint' }, 'expand'],
    [{ id: 'a', protocol: 'dashscope-image-super-resolution' }, 'enhance'],
    [{ id: 'a', protocol: 'fal-ai-detection', localEditEnabled: true }, ''],
  ]
  for (const [model, offered] of cases) {
    const modules = (['precision', 'expand', 'enhance'] as const).filter(each => suits(each, model))
    expect(modules.join(' '), JSON.stringify(model)).toBe(offered)
  }
  expect(largestResolution({ id: 'a', resolutions: ['1K', '4K', '2K'] })).toBe('4K')
  const three = { id: 'a', maxReferenceImages: 3 }
  expect(referenceRefusal(three, 1, 1)).toBeUndefined()
  expect(referenceRefusal(three, 1, 2)).toBe('当前模型最多 2 张参考图，还可添加 1 张')
  expect(referenceRefusal(three, 2, 1)).toBe('当前模型最多 2 张参考图')
})

test('a ratio adds to the right or below, never beyond what can be ordered', () => {
  const size = { width: 1000, height: 800 }
  expect(expandTo(size, 16 / 9)).toEqual({ left: 0, top: 0, right: 422, bottom: 0 })
  expect(expandTo(size, 1)).toEqual({ left: 0, top: 0, right: 0, bottom: 200 })
  expect(expandTo(size)).toEqual({ left: 0, top: 0, right: 0, bottom: 0 })
  expect(expandTo({ width: 1000, height: 6000 }, 21 / 9).right).toBe(4096)
})

test('what others were made of stays, and nothing points at what is gone', () => {
  const board: Board = {
    ...emptyBoard,
    items: [picture(), picture({ id: 'b', sourceId: 'a' })],
    objects: [
      { id: 'g', kind: 'group', visible: true, x: 0, y: 0, width: 1, height: 1 },
      { id: 'n', kind: 'note', visible: true, x: 0, y: 0, width: 1, height: 1, parentId: 'g' },
    ],
    connections: [
      {
        id: 'c',
        from: { itemId: 'a', side: 'right' },
        to: { itemId: 'b', side: 'left' },
        style: 'step',
      },
    ],
  }
  const left = removeLayers(board, new Set(['a', 'b', 'g']))
  expect(left.items.map(({ id }) => id)).toEqual(['a'])
  expect(left.objects).toMatchObject([{ id: 'n', parentId: undefined }])
  expect(left.connections).toEqual([])

  const state = {
    items: [{ id: 'b', prompt: null }],
    selectedId: 'b',
    view: { x: 0, y: 0, scale: 1 },
  }
  const canvas = { id: 'k', title: '茶', state } as unknown as CanvasDocument
  expect(boardOf(canvas).items).toEqual([{ id: 'b' }])
  expect(withBoard(canvas, left).state.selectedId).toBeNull()
})
