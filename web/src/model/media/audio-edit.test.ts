import { expect, test } from 'vitest'
import { newHistory, pushState, redoState, undoState } from '../history'
import type { AudioEdit } from '../types'
import {
  audioEditFault,
  audioTime,
  deleteSegment,
  fadeWithin,
  gainAt,
  heardFades,
  keepRange,
  keptLength,
  newAudioEdit,
  setFades,
  splitAt,
} from './audio-edit'

const whole = newAudioEdit('a', 10)
const parts = ({ segments }: AudioEdit) =>
  segments.map(({ inPoint, outPoint }) => [inPoint, outPoint])

test('keeping a range cuts across segments', () => {
  const [segment] = whole.segments
  const edit = {
    ...whole,
    segments: [
      { ...segment, inPoint: 0, outPoint: 1.5 },
      { ...segment, inPoint: 3, outPoint: 4 },
    ],
  }
  expect(parts(keepRange(edit, 1, 2))).toEqual([
    [1, 1.5],
    [3, 3.5],
  ])
  expect(() => keepRange(edit, 1, 2.6)).toThrow('请选择有效的保留区间')
  expect(() => keepRange(edit, 1, 1.005)).toThrow('请选择有效的保留区间')
})

test('a cut through a fade keeps its slope', () => {
  const faded = setFades(whole, 0, 4, 0)
  const cut = splitAt(faded, 2)
  expect(parts(cut)).toEqual([
    [0, 2],
    [2, 10],
  ])
  expect([
    gainAt(cut.segments[0], 1),
    gainAt(cut.segments[1], 0),
    gainAt(cut.segments[1], 1),
  ]).toEqual([0.25, 0.5, 0.75])
  expect(audioEditFault(cut)).toBeUndefined()
  expect(setFades(cut, 0, 2, 0)).toEqual(cut)
  expect(heardFades(splitAt(faded, 5).segments[1]).fadeIn, 'it is over before').toBe(0)
})

test('a sound that is cut fades at its new ends', () => {
  const faded = setFades(whole, 0, 2, 4)
  const fadesOf = (edit: AudioEdit, start: number, end: number) => {
    const heard = fadeWithin(edit, start, end)
    expect(keptLength(heard), 'the timeline stays as it is').toBeCloseTo(10)
    const kept = keepRange(heard, start, end)
    expect(audioEditFault(kept)).toBeUndefined()
    return kept.segments.map(segment => [
      ...[segment.fadeInStart, segment.fadeIn],
      ...[segment.fadeOut, segment.fadeOutEnd],
    ])
  }
  expect(fadesOf(faded, 0, 10)).toEqual([[0, 2, 4, 10]])
  expect(fadesOf(faded, 3, 9)).toEqual([[3, 2, 4, 9]])
  expect(fadesOf(faded, 3, 4), 'no longer than what is left').toEqual([[3, 1, 1, 4]])
  expect(fadesOf(splitAt(faded, 1), 0.5, 9), 'a split has cut through the first fade').toEqual([
    [0, 2, 4, 10],
    [0, 2, 4, 9],
  ])
  const once = keepRange(fadeWithin(faded, 1.1, 9.7), 1.1, 9.7)
  const [twice] = keepRange(fadeWithin(once, 2.2, 7.7), 2.2, 7.7).segments
  expect([gainAt(twice, 0), gainAt(twice, 2), gainAt(twice, 5.5)]).toEqual([0, 0.875, 0])
})

test('a fade is no longer than its segment', () => {
  const short = keepRange(whole, 0, 1)
  expect(setFades(short, 0, 0, 2).segments[0]).toMatchObject({
    fadeOut: 1,
    fadeOutEnd: 1,
    fadeIn: 0,
  })
  expect(() => setFades(short, 0, Number.NaN, 0)).toThrow('淡入淡出参数无效')
})

test('splitting and deleting have limits', () => {
  expect(() => splitAt(whole, 0.005)).toThrow('请在片段内部定位后分割')
  let edit = whole
  for (let i = 1; i < 64; i++) edit = splitAt(edit, i * 0.1)
  expect(edit.segments).toHaveLength(64)
  expect(() => splitAt(edit, 8)).toThrow('最多保留 64 个片段')
  expect(parts(deleteSegment(edit, 0))[0][0]).toBeCloseTo(0.1)
  expect(() => deleteSegment(edit, 64)).toThrow('请选择要删除的片段')
  expect(() => deleteSegment(whole, 0)).toThrow('请至少保留一个音频片段')
  expect(() => newAudioEdit('a', Number.NaN)).toThrow('音频时长无效')
})

test.each([
  ['another source', { sourceAssetId: 'b' }, '音频片段参数无效'],
  ['past the end', { outPoint: 10.1 }, '音频片段参数无效'],
  ['a fade that starts inside', { fadeInStart: 1 }, '音频片段参数无效'],
  ['too short', { outPoint: 0.005 }, '音频保留时长无效'],
])('an edit with %s is refused', (_, fields, message) => {
  const [segment] = whole.segments
  const first = 'sourceAssetId' in fields ? [segment] : []
  expect(audioEditFault({ ...whole, segments: [...first, { ...segment, ...fields }] })).toBe(
    message,
  )
})

test('times', () => {
  expect([65.25, 59.999, -1, 6000].map(audioTime)).toEqual([
    '01:05.25',
    '01:00.00',
    '00:00.00',
    '100:00.00',
  ])
})

test('history keeps 100 steps and forgets what was undone', () => {
  let history = newHistory(0)
  for (let i = 1; i <= 105; i++) history = pushState(history, i)
  expect(history.past).toHaveLength(100)
  expect(pushState(history, 106, 8).past).toEqual([98, 99, 100, 101, 102, 103, 104, 105])
  const back = undoState(undoState(history))
  expect([back.present, back.future]).toEqual([103, [104, 105]])
  expect(redoState(back).present).toBe(104)
  expect(pushState(back, 9).future).toEqual([])
  expect(redoState(history)).toBe(history)
})
