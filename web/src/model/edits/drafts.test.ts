import { expect, test } from 'vitest'
import { localEditData } from '../nodes/local-edit'
import { node } from '../sample-graph'
import { draftData, draftOf, draftText, firstDraft, leftEdit } from './drafts'
import { compactStroke, type Stroke } from './selection'
import { nothingSelected } from './tasks'

const size = { width: 200, height: 100 }
const mark = { id: 'm', index: 1, x: 20, y: 30, note: '换色' }
const preview = {
  ...{ ...size, sourceAssetId: 'a', assetId: 'r', maskAssetId: 'k', featherPercent: 8 },
  selection: nothingSelected,
  annotations: [mark],
}

test('an edit begins where the last one of the same picture was left', () => {
  const crop = { x: 10, y: 20, width: 30, height: 40 }
  const region = { sourceAssetId: 'a', sourceWidth: 200, sourceHeight: 100, crop }
  const framed = node('n', 'image-display', { data: localEditData(region) })
  const begun = firstDraft(framed, 'erase', 'a', size)
  const corners = [
    { x: 10, y: 20 },
    { x: 40, y: 60 },
  ]
  expect(begun.selection.strokes).toEqual([{ width: 1, shape: 'rectangle', points: corners }])
  expect(begun.description).toBe('移除选中内容并自然补全背景')
  expect(firstDraft(framed, 'erase', 'b', size).selection.strokes).toEqual([])

  const shown = node('n', 'image-display', { data: { localImagePreview: JSON.stringify(preview) } })
  expect(firstDraft(shown, 'annotate', 'a', size)).toMatchObject({
    annotations: [mark],
    featherPercent: 8,
    description: '',
  })
  const own = { ...begun, description: '补草地' }
  const drafted = { ...shown, data: { ...shown.data, ...draftData('annotate', draftText(own)) } }
  expect(firstDraft(drafted, 'annotate', 'a', size).description).toBe('补草地')
  expect(draftOf(drafted, 'erase', 'a')).toBeUndefined()
  expect(() => draftText({ ...begun, description: '草'.repeat(50_000) })).toThrow('草稿内容过多')
})

test('what is paid or written for a picture is found again', () => {
  const left = (data: object, assetId = 'a') => leftEdit(node('n', 'image-display', data), assetId)
  const data = { localImagePreview: JSON.stringify(preview) }
  expect(left({ data })).toEqual({ mode: 'annotate', isPreview: true })
  expect(left({ data }, 'b')).toBeUndefined()
  const imageWorkbenchPreview = { ...size, sourceAssetId: 'a', assetId: 'r', mode: 'remove-bg' }
  expect(left({ imageWorkbenchPreview })).toEqual({ mode: 'remove-bg', isPreview: true })
  const { assetId: _, maskAssetId: __, ...draft } = preview
  const written = draftText({ ...draft, description: '' })
  expect(left({ data: draftData('annotate', written) })).toEqual({
    mode: 'annotate',
    isPreview: false,
  })
  expect(left({ data: draftData('erase', written) })).toBeUndefined()
})

test('a long stroke is stored with the few points that it needs', () => {
  const points = Array.from({ length: 3000 }, (_, i) => ({
    x: i / 2 + 0.25,
    y: i < 1500 ? 10.1 : 10.1 + (i - 1500) / 2,
  }))
  const stroke: Stroke = { width: 40, operation: 'subtract', points }
  const corner = { x: 750, y: 10 }
  const stored = compactStroke(stroke)
  expect(stored).toMatchObject({ width: 40, operation: 'subtract' })
  expect(stored.points).toEqual([{ x: 0, y: 10 }, corner, { x: 1500, y: 760 }])
  expect(compactStroke({ width: 40, points: [{ x: 1, y: 2 }] }).points).toEqual([{ x: 1, y: 2 }])
})
