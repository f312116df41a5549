import { clamp } from '../limits'
import type { AudioEdit, AudioSegment, Id } from '../types'

const longest = 86_400
export const shortestKept = 0.01
export const maxSegments = 64
const tolerance = 0.000001
const nothing = 0.00000001

export const segmentLength = ({ inPoint, outPoint }: AudioSegment) => outPoint - inPoint
/** Both in seconds of the source; a cut may have left a fade partly outside of its segment. */
export const fadeInStart = (segment: AudioSegment) => segment.fadeInStart ?? segment.inPoint
export const fadeOutEnd = (segment: AudioSegment) => segment.fadeOutEnd ?? segment.outPoint

/** How long the kept stretches play, in seconds. */
export function keptLength({ segments }: AudioEdit): number {
  return segments.reduce((sum, segment) => sum + segmentLength(segment), 0)
}

/** The message for an edit that cannot be played, beyond the bounds of its single fields. */
export function audioEditFault(edit: AudioEdit): string | undefined {
  const end = edit.sourceDuration + tolerance
  const isSound = (segment: AudioSegment) =>
    segment.sourceAssetId === edit.segments[0].sourceAssetId &&
    segmentLength(segment) > nothing &&
    segment.outPoint <= end &&
    fadeInStart(segment) <= segment.inPoint &&
    fadeOutEnd(segment) >= segment.outPoint &&
    fadeOutEnd(segment) <= end &&
    segment.fadeIn <= edit.sourceDuration - fadeInStart(segment) &&
    segment.fadeOut <= fadeOutEnd(segment)
  if (!edit.segments.every(isSound)) return '音频片段参数无效'
  const length = keptLength(edit)
  return length >= shortestKept - tolerance && length <= longest ? undefined : '音频保留时长无效'
}

export function newAudioEdit(sourceAssetId: Id, duration: number): AudioEdit {
  if (!(duration >= shortestKept && duration <= longest)) {
    throw new Error('音频时长无效或超过 24 小时')
  }
  const segment = { sourceAssetId, inPoint: 0, outPoint: duration, gain: 1, fadeIn: 0, fadeOut: 0 }
  return { version: 1, sourceDuration: duration, segments: [segment] }
}

/** Cuts a segment, in seconds after its beginning. Fades stay where they are in the source. */
function cutSegment(segment: AudioSegment, from: number, to: number): AudioSegment {
  const { inPoint, outPoint, fadeIn, fadeOut } = segment
  return {
    ...segment,
    // An end that is kept stays exactly as it is: fades lie there.
    inPoint: from > nothing ? inPoint + from : inPoint,
    outPoint: to < segmentLength(segment) - nothing ? inPoint + to : outPoint,
    ...(fadeIn > 0 && { fadeInStart: fadeInStart(segment) }),
    ...(fadeOut > 0 && { fadeOutEnd: fadeOutEnd(segment) }),
  }
}

/** The same, but the fades go to the new ends, as long as there is room. Those that a split has cut through stay. */
function cutFaded(segment: AudioSegment, from: number, to: number): AudioSegment {
  const cut = cutSegment(segment, from, to)
  const { fadeIn, fadeOut } = segment
  const isWhole = (fade: number) => fade > 0 && fade <= segmentLength(segment)
  const shortened = (fade: number) => Math.min(fade, segmentLength(cut))
  return {
    ...cut,
    ...(isWhole(fadeIn) &&
      fadeInStart(segment) === segment.inPoint && {
        fadeIn: shortened(fadeIn),
        fadeInStart: cut.inPoint,
      }),
    ...(isWhole(fadeOut) &&
      fadeOutEnd(segment) === segment.outPoint && {
        fadeOut: shortened(fadeOut),
        fadeOutEnd: cut.outPoint,
      }),
  }
}

/** The segments between two times of what plays. */
function cutOut({ segments }: AudioEdit, start: number, end: number, cut = cutSegment) {
  let played = 0
  return segments.flatMap(segment => {
    const from = Math.max(start - played, 0)
    const to = Math.min(end - played, segmentLength(segment))
    played += segmentLength(segment)
    return to - from > nothing ? cut(segment, from, to) : []
  })
}

/** Keeps a stretch of what plays now. */
export function keepRange(edit: AudioEdit, start: number, end: number): AudioEdit {
  const isValid =
    start >= 0 && end <= keptLength(edit) + tolerance && end - start >= shortestKept - tolerance
  if (!isValid) throw new Error('请选择有效的保留区间')
  return { ...edit, segments: cutOut(edit, start, end) }
}

/** The whole edit with its fades where they lie when only a stretch is kept: within that. */
export function fadeWithin(edit: AudioEdit, start: number, end: number): AudioEdit {
  const unfaded = (from: number, to: number) =>
    cutOut(edit, from, to).map(segment => ({ ...segment, fadeIn: 0, fadeOut: 0 }))
  return {
    ...edit,
    segments: [
      ...unfaded(0, start),
      ...cutOut(edit, start, end, cutFaded),
      ...unfaded(end, keptLength(edit)),
    ],
  }
}

/** Splits the segment that plays at a time. */
export function splitAt(edit: AudioEdit, time: number): AudioEdit {
  if (edit.segments.length >= maxSegments) throw new Error('无法分割，最多保留 64 个片段')
  let start = 0
  for (const [i, segment] of edit.segments.entries()) {
    const length = segmentLength(segment)
    const at = time - start
    start += length
    if (at < shortestKept - tolerance || at > length - shortestKept + tolerance) continue
    const alone = { ...edit, segments: [segment] }
    const parts = [keepRange(alone, 0, at), keepRange(alone, at, length)]
    return { ...edit, segments: edit.segments.toSpliced(i, 1, ...parts.flatMap(p => p.segments)) }
  }
  throw new Error('请在片段内部定位后分割')
}

export function deleteSegment(edit: AudioEdit, index: number): AudioEdit {
  if (edit.segments.length < 2) throw new Error('请至少保留一个音频片段')
  if (!edit.segments[index]) throw new Error('请选择要删除的片段')
  return { ...edit, segments: edit.segments.toSpliced(index, 1) }
}

/** How long a segment fades: a cut may have left less of a fade, or nothing. */
export function heardFades(segment: AudioSegment): { fadeIn: number; fadeOut: number } {
  const { inPoint, outPoint, fadeIn, fadeOut } = segment
  const length = segmentLength(segment)
  return {
    fadeIn: fadeInStart(segment) + fadeIn > inPoint ? Math.min(fadeIn, length) : 0,
    fadeOut: fadeOutEnd(segment) - fadeOut < outPoint ? Math.min(fadeOut, length) : 0,
  }
}

export function setFades(
  edit: AudioEdit,
  index: number,
  fadeIn: number,
  fadeOut: number,
): AudioEdit {
  const segment = edit.segments[index]
  if (!segment || !Number.isFinite(fadeIn) || !Number.isFinite(fadeOut)) {
    throw new Error('淡入淡出参数无效')
  }
  const heard = heardFades(segment)
  const fitted = (fade: number) => clamp(fade, 0, segmentLength(segment))
  const changed = {
    ...segment,
    ...(fitted(fadeIn) !== heard.fadeIn && {
      fadeIn: fitted(fadeIn),
      fadeInStart: segment.inPoint,
    }),
    ...(fitted(fadeOut) !== heard.fadeOut && {
      fadeOut: fitted(fadeOut),
      fadeOutEnd: segment.outPoint,
    }),
  }
  return { ...edit, segments: edit.segments.with(index, changed) }
}

/** The loudness of a segment some seconds after its start. */
export function gainAt(segment: AudioSegment, offset: number): number {
  const time = segment.inPoint + offset
  const { fadeIn, fadeOut, gain } = segment
  const rise = fadeIn > 0 ? clamp((time - fadeInStart(segment)) / fadeIn, 0, 1) : 1
  const fall = fadeOut > 0 ? clamp((fadeOutEnd(segment) - time) / fadeOut, 0, 1) : 1
  return gain * rise * fall
}

/** Minutes and seconds, as in 01:05.25. */
export function audioTime(seconds: number): string {
  const hundredths = Math.round(Math.max(0, seconds) * 100)
  const minutes = Math.floor(hundredths / 6000)
  const rest = ((hundredths % 6000) / 100).toFixed(2)
  return `${String(minutes).padStart(2, '0')}:${rest.padStart(5, '0')}`
}
