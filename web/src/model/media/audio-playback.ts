import type { AudioEdit, AudioSegment } from '../types'
import { fadeInStart, fadeOutEnd, segmentLength } from './audio-edit'

/** A loudness in the middle of a fade; between two of them it changes evenly. */
export interface FadePoint {
  /** Seconds after the part has begun to play. */
  at: number
  value: number
}

/** A stretch of the source that is played in one go. */
export interface PlayedPart {
  /** Seconds after the beginning of the whole. */
  delay: number
  /** Where it begins in the source, and how much of the source it covers. */
  offset: number
  length: number
  gain: number
  /** What its loudness is multiplied with; empty for a part without fades. */
  fades: FadePoint[][]
}

/** How long a part fades where it doesn't go on with the next one. The server makes files in the same way. */
const jointFade = 0.005
const jointTolerance = 0.000001

/** Whether the sound jumps from one segment to the next, which would be heard as a click. */
const isJoint = (before?: AudioSegment, after?: AudioSegment) =>
  before !== undefined &&
  after !== undefined &&
  Math.abs(after.inPoint - before.outPoint) > jointTolerance

/** What has to be played for the stretch of an edit from `start` to `end`. */
export function playedParts(
  edit: AudioEdit,
  start: number,
  end: number,
  speed: number,
): PlayedPart[] {
  let passed = 0
  return edit.segments.flatMap((segment, i) => {
    const from = Math.max(0, start - passed)
    const to = Math.min(segmentLength(segment), end - passed)
    const delay = (passed + from - start) / speed
    passed += segmentLength(segment)
    if (to <= from) return []
    const offset = segment.inPoint + from
    const length = to - from
    const joints = {
      ...segment,
      fadeIn: isJoint(edit.segments[i - 1], segment) ? jointFade : 0,
      fadeInStart: segment.inPoint,
      fadeOut: isJoint(segment, edit.segments[i + 1]) ? jointFade : 0,
      fadeOutEnd: segment.outPoint,
    }
    const fades = [segment, joints]
      .flatMap(part => [fadeInPoints(part, offset, length), fadeOutPoints(part, offset, length)])
      .filter(points => points.length > 0)
      .map(points => points.map(({ at, value }) => ({ at: at / speed, value })))
    return [{ delay, offset, length, gain: segment.gain, fades }]
  })
}

/** Fades are anchored in the source, so a part may begin and end in the middle of one. */
function fadeInPoints(segment: AudioSegment, offset: number, length: number): FadePoint[] {
  const { fadeIn } = segment
  const passed = offset - fadeInStart(segment)
  if (fadeIn === 0 || passed >= fadeIn) return []
  const value = (seconds: number) => Math.min(1, seconds / fadeIn)
  return [
    { at: 0, value: value(passed) },
    { at: Math.min(length, fadeIn - passed), value: value(passed + length) },
  ]
}

function fadeOutPoints(segment: AudioSegment, offset: number, length: number): FadePoint[] {
  const { fadeOut } = segment
  const left = fadeOutEnd(segment) - offset
  if (fadeOut === 0 || left - length >= fadeOut) return []
  return [
    { at: 0, value: Math.min(1, left / fadeOut) },
    ...(left > fadeOut ? [{ at: left - fadeOut, value: 1 }] : []),
    { at: length, value: Math.max(0, (left - length) / fadeOut) },
  ]
}
