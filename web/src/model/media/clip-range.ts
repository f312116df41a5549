import { clamp } from '../limits'

/** A stretch of a film or sound, in seconds. */
export interface Range {
  start: number
  end: number
}

export type RangeEdge = keyof Range

/** Moves one end of a range; the other one stays, and at least `shortest` remains. */
export function moveEdge(
  range: Range,
  edge: RangeEdge,
  to: number,
  duration: number,
  shortest: number,
): Range {
  const least = Math.min(shortest, duration)
  return edge === 'start'
    ? { ...range, start: clamp(to, 0, range.end - least) }
    : { ...range, end: clamp(to, range.start + least, duration) }
}

/** Where a key takes an end of a range; undefined for every other key. */
export function edgeByKey(
  { key, shiftKey }: { key: string; shiftKey: boolean },
  at: number,
  duration: number,
): number | undefined {
  const step = shiftKey ? 1 : 0.1
  switch (key) {
    case 'ArrowLeft':
    case 'ArrowDown':
      return at - step
    case 'ArrowRight':
    case 'ArrowUp':
      return at + step
    case 'Home':
      return 0
    case 'End':
      return duration
  }
}

/** The range a clip is first cut to: from what is shown to the end, or all of a film that has played to its end. */
export function clipFrom(time: number, duration: number): Range {
  const shortest = Math.min(shortestClip, duration)
  return { start: time >= duration ? 0 : clamp(time, 0, duration - shortest), end: duration }
}

export const shortestClip = 0.1

/** Minutes and seconds with tenths, as in 1:05.2. */
export function clipTime(seconds: number): string {
  const tenths = Math.round(Math.max(0, seconds) * 10)
  const rest = ((tenths % 600) / 10).toFixed(1)
  return `${Math.floor(tenths / 600)}:${rest.padStart(4, '0')}`
}
