import { describe, expect, test } from 'vitest'
import { alignedBox, sizeOf } from './compared'
import { moveByKey } from './keys'
import { optionGroups, typedOption } from './options'
import { hasLeft, placeBeside } from './placement'
import { offsetOfDragged, targetIndex } from './sortable'

describe('a list beside its control', () => {
  const room = { width: 1000, height: 800 }
  const at = (left: number, top: number) => ({ left, top, right: left + 100, bottom: top + 32 })
  const plain = { minWidth: 156 }

  test.each([
    [
      'below, at least as wide as asked',
      at(100, 100),
      200,
      plain,
      { left: 100, top: 138, width: 156 },
    ],
    ['above near the lower edge', at(100, 700), 200, plain, { top: 494, above: true }],
    ['below when both sides are small but below is larger', at(100, 300), 600, plain, { top: 338 }],
    [
      'above when preferred and larger',
      at(100, 500),
      100,
      { ...plain, preferAbove: true },
      { top: 394 },
    ],
    [
      'below when preferred above is smaller',
      at(100, 100),
      50,
      { ...plain, preferAbove: true },
      { top: 138 },
    ],
    ['inside the window on the right', at(900, 100), 50, plain, { left: 836 }],
    ['aligned to the right edge', at(500, 100), 50, { ...plain, alignEnd: true }, { left: 444 }],
  ])('%s', (_name, anchor, content, options, expected) => {
    expect(placeBeside(anchor, content, room, options)).toMatchObject(expected)
  })

  test('closes only when its control has left the window', () => {
    expect(hasLeft(at(100, -20), room)).toBe(false)
    expect(hasLeft(at(100, -32), room)).toBe(true)
    expect(hasLeft(at(1000, 100), room)).toBe(true)
  })
})

test('typed letters find options', () => {
  const options = ['Nano', 'Nano Pro', 'MiniMax', 'Next'].map(label => ({ value: label, label }))
  expect(typedOption(options, 'n', -1)).toBe(0)
  expect(typedOption(options, 'n', 0)).toBe(1)
  expect(typedOption(options, 'nn', 1)).toBe(3)
  expect(typedOption(options, 'nano p', 0)).toBe(1)
  expect(typedOption(options, 'na', 0)).toBe(0)
  expect(typedOption(options, 'x', 0)).toBe(-1)
})

test('options without a group come first, groups keep their order', () => {
  const option = (value: string, group?: string) => ({ value, label: value, group })
  const { ungrouped, groups } = optionGroups([
    option('1', 'b'),
    option('2'),
    option('3', 'a'),
    option('4', 'b'),
  ])
  expect(ungrouped.map(({ value }) => value)).toEqual(['2'])
  expect(groups.map(group => [group.name, group.options.length])).toEqual([
    ['b', 2],
    ['a', 1],
  ])
})

test('arrow keys wrap and leave other keys alone', () => {
  expect(moveByKey('ArrowDown', 2, 3)).toBe(0)
  expect(moveByKey('ArrowUp', -1, 3)).toBe(2)
  expect(moveByKey('a', 0, 3)).toBeNull()
  expect(moveByKey('Home', 0, 0)).toBeNull()
})

test('a dragged row of another height ends flush with the row it replaces', () => {
  const rows = [
    { start: 0, end: 60 },
    { start: 70, end: 100 },
    { start: 110, end: 200 },
  ]
  expect(targetIndex(rows, 0, 50)).toBe(0)
  expect(targetIndex(rows, 0, 60)).toBe(1)
  expect(targetIndex(rows, 2, -80)).toBe(1)
  expect(offsetOfDragged(rows, 0, 2)).toBe(140)
  expect(offsetOfDragged(rows, 2, 0)).toBe(-110)
})

describe('compared pictures', () => {
  const source = { id: 's', assetId: 'a', src: '', width: 100, height: 50 }
  const place = { sourceId: 's', sourceAssetId: 'a', x: 50, y: 25, width: 100, height: 50 }
  const aligned = (change: object) =>
    alignedBox(
      source,
      { width: 1000, height: 500 },
      { width: 200, height: 100 },
      { ...place, ...change },
    )

  test('the earlier one lies where the result says', () => {
    expect(aligned({})).toEqual({ x: 0.25, y: 0.25, width: 0.5, height: 0.5 })
    for (const wrong of [
      { sourceId: 'x' },
      { sourceAssetId: 'x' },
      { x: 101 },
      { y: Number.NaN },
      { width: 99 },
    ]) {
      expect(aligned(wrong)).toBeNull()
    }
  })

  test('unknown sizes fall back', () => {
    expect(sizeOf(source, { width: 7, height: 8 })).toEqual({ width: 7, height: 8 })
    expect(sizeOf({ ...source, sourceWidth: 0, height: 0 })).toEqual({ width: 100, height: 1 })
  })
})
