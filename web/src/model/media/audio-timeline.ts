import { clamp } from '../limits'
import type { AudioEdit } from '../types'
import {
  deleteSegment,
  keptLength,
  maxSegments,
  segmentLength,
  shortestKept,
  splitAt,
} from './audio-edit'

/** An edit in the making: of what plays, the range from `start` to `end` will be kept. All times as played. */
export interface AudioDraft {
  edit: AudioEdit
  start: number
  end: number
}

/** Where in the draft the user is. */
export interface DraftPlace {
  position: number
  /** The index of the selected segment. */
  selected: number
}

export function startOfSegment({ segments }: AudioEdit, index: number): number {
  return segments.slice(0, index).reduce((sum, segment) => sum + segmentLength(segment), 0)
}

/** The segment that plays at a time; the last one at the very end. */
export function segmentAt(edit: AudioEdit, time: number): number {
  const index = edit.segments.findIndex((_, i) => time < startOfSegment(edit, i + 1))
  return index < 0 ? edit.segments.length - 1 : index
}

export function maySplit(edit: AudioEdit, time: number): boolean {
  if (edit.segments.length >= maxSegments) return false
  const index = segmentAt(edit, time)
  const start = startOfSegment(edit, index)
  const end = start + segmentLength(edit.segments[index])
  return time - start >= shortestKept && end - time >= shortestKept
}

/** The later part is selected then. */
export function splitDraft(draft: AudioDraft, time: number): { draft: AudioDraft } & DraftPlace {
  const edit = splitAt(draft.edit, time)
  return { draft: { ...draft, edit }, position: time, selected: segmentAt(draft.edit, time) + 1 }
}

/** Takes a segment out; range and position go with what they stood on. */
export function deleteFromDraft(
  { edit, start, end }: AudioDraft,
  { position, selected }: DraftPlace,
): { draft: AudioDraft } & DraftPlace {
  const shorter = deleteSegment(edit, selected)
  const from = startOfSegment(edit, selected)
  const length = segmentLength(edit.segments[selected])
  const moved = (time: number) => time - clamp(time - from, 0, length)
  const range = { start: moved(start), end: moved(end) }
  const isTooShort = range.end - range.start < shortestKept
  return {
    draft: {
      edit: shorter,
      ...(isTooShort ? { start: 0, end: keptLength(shorter) } : range),
    },
    position: moved(position),
    selected: Math.min(selected, shorter.segments.length - 1),
  }
}
