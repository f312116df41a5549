import type { AudioEdit } from '../types'
import { gainAt, keptLength, segmentLength } from './audio-edit'

const maxPeaks = 32_768

/** The loudest sample of each of up to 32,768 equal stretches, over all channels. */
export function findPeaks(channels: readonly Float32Array[]): Float32Array {
  const samples = channels[0]?.length ?? 0
  const peaks = new Float32Array(Math.min(maxPeaks, samples))
  for (const channel of channels) {
    for (let i = 0; i < peaks.length; i++) {
      const end = Math.floor(((i + 1) * samples) / peaks.length)
      let peak = peaks[i]
      for (let at = Math.floor((i * samples) / peaks.length); at < end; at++) {
        const value = Math.abs(channel[at])
        if (value > peak) peak = value
      }
      peaks[i] = peak
    }
  }
  return peaks
}

/** The loudness of `count` equal stretches of what plays, from the peaks of its source. */
export function waveformBars(
  peaks: Float32Array,
  duration: number,
  edit: AudioEdit,
  count: number,
): Float32Array {
  const bars = new Float32Array(count)
  const step = keptLength(edit) / count
  let index = 0
  let passed = 0
  for (let i = 0; i < count; i++) {
    const last = edit.segments.length - 1
    while (index < last && i * step >= passed + segmentLength(edit.segments[index])) {
      passed += segmentLength(edit.segments[index])
      index += 1
    }
    const segment = edit.segments[index]
    const offset = i * step - passed
    const from = segment.inPoint + offset
    const to = Math.min(segment.outPoint, from + step)
    const first = Math.floor((from / duration) * peaks.length)
    const end = Math.min(peaks.length, Math.max(first + 1, (to / duration) * peaks.length))
    for (let at = first; at < end; at++) bars[i] = Math.max(bars[i], peaks[at])
    bars[i] *= gainAt(segment, offset)
  }
  return bars
}
