import { describe, expect, test } from 'vitest'
import { cropHandles } from '../geometry/crop'
import { keepInView } from '../geometry/view'
import { maxPixels } from '../limits'
import { node } from '../sample-graph'
import type { ImageLayer } from '../types'
import {
  choosePreset,
  closedLayout,
  type ExpandLayout,
  expandLayoutData,
  expandPresets,
  maxMargin,
  movePicture,
  readExpandLayout,
  resizeExpansion,
  targetSize,
} from './expand-layout'
import { moveLayerTo, shownLayers, stepLayer } from './layers'
import { annotateOrder, annotationPrompt, cutoutPrompt, eraseOrder, expandPrompt } from './prompts'
import { isStrokeKept } from './selection'
import { sentPart } from './sent-part'

const photo = { width: 3000, height: 2000 }
type Sides = [left: number, right: number, top: number, bottom: number]
const layoutOf = ([left, right, top, bottom]: Sides, more = {}): ExpandLayout => ({
  ...closedLayout,
  margins: { left, right, top, bottom },
  ...more,
})
const sidesOf = ({ margins: { left, right, top, bottom } }: ExpandLayout): Sides => [
  left,
  right,
  top,
  bottom,
]

test.each([
  ['an upright person', [0.6, 0.4, 0.1, 0.4], '1K', [3100, 1200, 1600, 2400]],
  [
    'a speck in a corner: no fewer pixels than are painted',
    [0, 0, 0.01, 0.015],
    '2K',
    [0, 0, 2048, 2048],
  ],
  ['half of the picture', [0, 0, 1, 0.5], '1K', undefined],
  ['all that a model paints is as large as the photo', [0.5, 0.5, 0.1, 0.1], '4K', undefined],
] as const)('of a photo goes out with %s', (_, [x, y, width, height], resolution, part) => {
  const sent = sentPart({ width: 6000, height: 4000 }, { x, y, width, height }, resolution)
  expect(sent && [sent.x, sent.y, sent.width, sent.height]).toEqual(part)
})

describe('a frame around a picture', () => {
  test.each<[string, Sides, [number, number], [number, number], Sides, string?]>([
    ['a free side', [0, 0, 0, 0], [-1, 0], [-99.6, 50], [100, 0, 0, 0]],
    ['a free corner', [10, 20, 30, 40], [1, -1], [5, -5], [10, 25, 35, 40]],
    ['no further than the picture', [10, 0, 0, 0], [-1, 0], [500, 0], [0, 0, 0, 0]],
    ['no further than models reach', [0, 0, 0, 0], [0, 1], [0, 9999], [0, 0, 0, maxMargin]],
    [
      'a side with a ratio grows the others evenly',
      [0, 0, 500, 500],
      [1, 0],
      [300, 0],
      [0, 300, 650, 650],
      '1:1',
    ],
    ['what lies opposite stays', [0, 0, 500, 500], [0, -1], [0, -200], [100, 100, 700, 500], '1:1'],
    [
      'a corner follows the longer way',
      [0, 0, 500, 500],
      [1, 1],
      [10, 400],
      [0, 400, 500, 900],
      '1:1',
    ],
    [
      'a ratio cannot cut the picture',
      [0, 0, 500, 500],
      [1, 0],
      [-300, 0],
      [0, 0, 500, 500],
      '1:1',
    ],
  ])('%s', (_, before, [x, y], [dx, dy], expected, preset) => {
    const handle = cropHandles.find(item => item.x === x && item.y === y) ?? cropHandles[0]
    const layout = layoutOf(before, { preset })
    expect(sidesOf(resizeExpansion(layout, handle, { x: dx, y: dy }, photo))).toEqual(expected)
  })

  test('never passes the pixels that can be worked on, whatever the ratio', () => {
    for (const { value, ratio } of expandPresets) {
      const layout = choosePreset(closedLayout, { width: 1000, height: 900 }, value)
      for (const handle of cropHandles) {
        const by = { x: 9999 * handle.x, y: 9999 * handle.y }
        const grown = resizeExpansion(layout, handle, by, { width: 1000, height: 900 })
        const { width, height } = targetSize({ width: 1000, height: 900 }, grown.margins)
        expect(width * height).toBeLessThanOrEqual(maxPixels)
        expect(Math.abs(height - width / ratio)).toBeLessThanOrEqual(0.5)
        expect(sidesOf(grown).every(side => side >= 0 && side <= maxMargin)).toBe(true)
      }
    }
  })

  test.each([
    ['1:1', photo, [0, 0, 500, 500]],
    ['16:9', photo, [278, 278, 0, 0]],
    ['4:3-flip', { width: 301, height: 400 }, [0, 0, 1, 0]],
    [undefined, photo, [1, 2, 3, 4]],
  ])('of the ratio %s', (preset, picture, expected) => {
    const chosen = choosePreset(layoutOf([1, 2, 3, 4], { x: 9, preset: '1:1' }), picture, preset)
    expect(sidesOf(chosen)).toEqual(expected)
    expect([chosen.preset, chosen.x]).toEqual([preset, preset ? 0 : 9])
  })

  test('is refused when it would be too large', () => {
    const wide = { width: 9000, height: 5000 }
    expect(() => choosePreset(closedLayout, wide, '1:1')).toThrow('这个比例超出可扩展范围')
  })

  test('lets the picture move inside it', () => {
    const moved = movePicture(layoutOf([100, 50, 0, 200], { x: 7 }), { x: 80, y: -10 })
    expect(sidesOf(moved)).toEqual([150, 0, 0, 200])
    expect([moved.x, moved.y]).toEqual([57, 0])
  })

  test('is stored with its node; what is damaged counts as nothing', () => {
    const layout = layoutOf([1, 2, 3, 4], { x: 5, y: -6, preset: '16:9-flip' })
    const data = expandLayoutData(layout)
    expect(readExpandLayout(node('n', 'image-expand', { data }))).toEqual(layout)
    const damaged = { ...data, expandLeft: Number.NaN, expandRight: 1e9, expandPreset: null }
    expect(readExpandLayout(node('n', 'image-expand', { data: damaged }))).toMatchObject({
      margins: { left: 0, right: maxMargin },
      preset: undefined,
    })
  })
})

test('a box is kept inside the stage without zooming in', () => {
  const stage = { width: 1000, height: 800 }
  const view = { x: 0, y: 0, scale: 1 }
  expect(keepInView(view, stage, { x: 100, y: 50, width: 800, height: 600 })).toBe(view)
  expect(keepInView(view, stage, { x: 0, y: 700, width: 200, height: 100 })).toEqual({
    x: 96,
    y: -96,
    scale: 1,
  })
  const fitted = keepInView(view, stage, { x: 0, y: 0, width: 1728, height: 200 })
  expect(fitted).toEqual({ x: 96, y: 48, scale: 0.5 })
})

describe('what models are told', () => {
  const marks = [
    { id: 'a', index: 1, x: 50, y: 100, note: ' 改成红色 ' },
    { id: 'b', index: 2, x: 199, y: 0, note: '' },
  ]
  const edit = { width: 200, height: 200, description: ' 自然一点 ', annotations: marks }
  const request =
    '自然一点\n按编号处理图中标记，并去掉标记图形：\n标记 1（25%, 50%）：改成红色\n标记 2（100%, 0%）：按整体要求处理'

  test('of marks', () => {
    expect(annotationPrompt(edit.description, marks, edit)).toBe(request)
    expect(annotationPrompt(' 好 ', [], edit)).toBe('好')
    expect(() => annotationPrompt('字'.repeat(6390), marks, edit)).toThrow('修改要求过长')
  })

  const names = ({ references }: ReturnType<typeof annotateOrder>) =>
    references.map(({ name, hasMarks, hasVeil }) => `${name} ${hasMarks} ${hasVeil}`)

  test('of numbered places depends on how many pictures they take', () => {
    const both = annotateOrder(edit, 2)
    expect(names(both)).toEqual(['original false false', 'locations true false'])
    expect(both.prompt).toMatch(/^第一张是待修改的原图，第二张只用来定位。编号只指示/)
    expect(both.prompt.endsWith(`辅助线。\n${request}`)).toBe(true)
    expect(names(annotateOrder(edit))).toEqual(['locations true false'])
    expect(names(annotateOrder({ ...edit, annotations: [] }, 9))).toEqual(['original false false'])
  })

  test('of what is to go depends on whether they take masks', () => {
    const unmarked = { ...edit, annotations: [] }
    const native = eraseOrder(unmarked, true)
    expect([native.hasMask, ...names(native)]).toEqual([true, 'source false false'])
    expect(native.prompt).toContain('只修改蒙版指定的区域，其余内容保持不变。自然一点')
    expect(names(eraseOrder(edit, false))).toEqual(['selected-source true true'])
  })

  test('of a cut-out', () => {
    const cutout = { width: 20, height: 10, annotations: [], subject: ' 杯子 ' }
    expect(cutoutPrompt(cutout, false)).toMatch(/细节不变。\n只保留以下主体：杯子$/)
    expect(cutoutPrompt({ ...cutout, subject: ' ' }, true)).toMatch(/文字或阴影。$/)
    expect(
      cutoutPrompt({ ...cutout, annotations: marks }, true)
        .split('\n')
        .slice(1),
    ).toEqual([
      '原图 20×10 像素，以左上角为原点，坐标为（向右,向下）：标记 1（50,100）、标记 2（199,0）。',
      '仅将标记点所在的完整主体填白，其余全部填黑。不要绘制标记、编号或坐标。',
      '主体补充说明：杯子',
    ])
  })

  test('of a larger frame', () => {
    expect(expandPrompt('画面', false, '')).toMatch(/^画面请连续延伸.*接缝。$/)
    expect(expandPrompt('画面', true, '加云')).toMatch(/^向外扩展画面.*接缝。\n加云$/)
  })
})

test('layers change places above their background', () => {
  const layers = ['底', '中', '顶'].map(
    (name, order): ImageLayer => ({
      id: name,
      assetId: name,
      name,
      order,
      visible: name !== '中',
      isBackground: order === 0,
    }),
  )
  const names = (list: ImageLayer[]) => list.map(({ name, order }) => name + order).join()
  expect(names(stepLayer(layers, '中', 'up'))).toBe('中2,顶1,底0')
  expect(names(stepLayer(layers, '中', 'down'))).toBe('顶2,中1,底0')
  expect(names(moveLayerTo(layers, '顶', '中'))).toBe('中2,顶1,底0')
  expect(names(moveLayerTo(layers, '底', '顶'))).toBe('顶2,中1,底0')
  expect(names(shownLayers(layers))).toBe('底0,顶2')
  expect(() => shownLayers([layers[1]])).toThrow('请至少显示一个图层')
})

test('a press selects with the brush only', () => {
  const dab = { width: 9, points: [{ x: 1, y: 1 }] }
  expect(isStrokeKept(dab)).toBe(true)
  expect(isStrokeKept({ ...dab, shape: 'rectangle' })).toBe(false)
  const line = { ...dab, points: [...dab.points, { x: 5, y: 1 }] }
  expect(isStrokeKept({ ...line, shape: 'ellipse' })).toBe(false)
  expect(isStrokeKept({ ...line, shape: 'lasso' })).toBe(false)
})
