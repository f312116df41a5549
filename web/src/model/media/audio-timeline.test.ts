import { expect, test } from 'vitest'
import { deleteSegment, keepRange, newAudioEdit, setFades, splitAt } from './audio-edit'
import { playedParts } from './audio-playback'
import { audioRevision } from './audio-revision'
import { deleteFromDraft, maySplit, splitDraft } from './audio-timeline'
import { findPeaks, waveformBars } from './waveform'

const whole = newAudioEdit('a', 10)

test('the revision is the one the server works out, whatever the order of the keys', () => {
  const segment = {
    sourceAssetId: 'x',
    inPoint: 0,
    outPoint: 5,
    gain: 1,
    fadeIn: 0,
    fadeOut: 0,
  }
  const edit = { version: 1, sourceDuration: 10, segments: [segment] } as const
  expect(audioRevision({ ...edit, segments: [segment] })).toBe('41c4ff99')
  const sorted = Object.fromEntries(Object.entries(segment).sort()) as typeof segment
  expect(audioRevision({ segments: [sorted], sourceDuration: 10, version: 1 })).toBe('41c4ff99')
  expect(audioRevision({ ...edit, segments: [{ ...segment, fadeInStart: 0 }] })).not.toBe(
    '41c4ff99',
  )
})

test('what is played begins and ends in the middle of fades and follows the speed', () => {
  const faded = setFades(whole, 0, 4, 4)
  const cut = keepRange(faded, 2, 8)
  expect(playedParts(cut, 0, 6, 2)).toEqual([
    {
      delay: 0,
      offset: 2,
      length: 6,
      gain: 1,
      fades: [
        [
          { at: 0, value: 0.5 },
          { at: 1, value: 1 },
        ],
        [
          { at: 0, value: 1 },
          { at: 2, value: 1 },
          { at: 3, value: 0.5 },
        ],
      ],
    },
  ])
  // From the middle on nothing of the first fade is left.
  const parts = playedParts(splitAt(whole, 4), 2, 7, 1)
  expect(parts.map(({ delay, offset, length }) => [delay, offset, length])).toEqual([
    [0, 2, 2],
    [2, 4, 3],
  ])
  expect(playedParts(cut, 3, 4, 1)[0].fades).toEqual([])
  expect(parts.flatMap(({ fades }) => fades)).toEqual([])
})

test('where the sound jumps, both sides fade so that it does not click', () => {
  const jumping = deleteSegment(splitAt(splitAt(whole, 4), 6), 1)
  const [before, after] = playedParts(jumping, 0, 8, 1)
  expect(before.fades[0].map(({ value }) => value)).toEqual([1, 1, 0])
  expect(before.fades[0][1].at).toBeCloseTo(3.995)
  expect(after.fades).toEqual([
    [
      { at: 0, value: 0 },
      { at: 0.005, value: 1 },
    ],
  ])
})

test('the waveform shows the loudest sample of every stretch that is kept', () => {
  const left = Float32Array.from({ length: 100 }, (_, i) => (i === 55 ? -0.75 : 0.25))
  const peaks = findPeaks([left, new Float32Array(100)])
  expect([peaks[54], peaks[55]]).toEqual([0.25, 0.75])
  const edit = keepRange(whole, 5, 7)
  expect([...waveformBars(peaks, 10, edit, 2)]).toEqual([0.75, 0.25])
  const faded = setFades(edit, 0, 2, 0)
  expect([...waveformBars(peaks, 10, faded, 2)]).toEqual([0, 0.125])

  const long = findPeaks([Float32Array.from({ length: 100_000 }, (_, i) => (i === 99_999 ? 1 : 0))])
  expect([long.length, long.at(-1)]).toEqual([32_768, 1])
})

test('deleting a segment moves the range and the position with the rest', () => {
  const { draft, selected } = splitDraft({ edit: splitAt(whole, 2), start: 1, end: 9 }, 5)
  expect(selected).toBe(2)
  expect(deleteFromDraft(draft, { position: 6, selected: 1 })).toMatchObject({
    draft: { start: 1, end: 6 },
    position: 3,
    selected: 1,
  })
  expect(deleteFromDraft(draft, { position: 3, selected: 2 })).toMatchObject({
    draft: { start: 1, end: 5 },
    position: 3,
    selected: 1,
  })
  const inside = { ...draft, start: 2.5, end: 4 }
  expect(deleteFromDraft(inside, { position: 0, selected: 1 }).draft).toMatchObject({
    start: 0,
    end: 7,
  })
})

test('a split needs room on both sides, and at most 64 segments come of it', () => {
  expect([0.005, 0.01, 9.995, 12].map(time => maySplit(whole, time))).toEqual([
    false,
    true,
    false,
    false,
  ])
  let edit = whole
  for (let i = 1; i < 64; i++) edit = splitAt(edit, i * 0.1)
  expect(maySplit(edit, 8)).toBe(false)
})
