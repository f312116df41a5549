import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { clamp } from '../../model/limits'
import { audioTime, keptLength, segmentLength, shortestKept } from '../../model/media/audio-edit'
import { type AudioDraft, segmentAt, startOfSegment } from '../../model/media/audio-timeline'
import { classes } from '../../ui/classes'
import '../range.css'
import { useRange } from '../use-range'
import type { EditedSound } from './load-edit'
import type { AudioPlayer } from './player'
import { maxZoom } from './Toolbar'
import type { DraftHistory } from './use-draft-history'
import { usePosition } from './use-player'
import { Waveform } from './Waveform'

interface Props {
  /** With the edit as it is heard. */
  sound: EditedSound
  draft: AudioDraft
  history: DraftHistory
  player: AudioPlayer
  zoom: number
  setZoom: (zoom: number) => void
  selected: number
  onSelect: (index: number) => void
  /** Lit up by every cut. */
  flash: RefObject<HTMLDivElement | null>
}

/** The sound from left to right: its segments, and between two handles what is kept of them. */
export function Timeline(props: Props) {
  const { sound, draft, history, player, zoom, setZoom, selected, onSelect, flash } = props
  const { edit } = draft
  const length = keptLength(edit)
  const frame = useZoom(zoom, setZoom)
  const percent = (time: number) => `${(time / length) * 100}%`

  const { track, handle } = useRange({
    range: draft,
    duration: length,
    shortest: shortestKept,
    labels: { start: '裁剪入点', end: '裁剪出点' },
    timeText: audioTime,
    onMove: ({ start, end }) => history.show({ ...draft, start, end }),
    onMoved: ({ start, end }) => history.keep({ ...draft, start, end }),
  })
  const go = (time: number) => {
    player.seek(clamp(time, 0, length))
    onSelect(segmentAt(edit, time))
  }
  return (
    <div ref={frame} className="timeline">
      <div style={{ width: `${zoom * 100}%` }}>
        <Ruler length={length} count={Math.ceil(zoom * 8)} />
        <div
          className="timeline-track"
          {...track}
          onPointerDown={event => {
            track.onPointerDown?.(event)
            if (event.button !== 0 || (event.target as Element).closest('[data-edge]')) return
            const { left, width } = event.currentTarget.getBoundingClientRect()
            go(((event.clientX - left) / width) * length)
          }}
        >
          <Waveform sound={sound} />
          {edit.segments.map((segment, i) => (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: segments have nothing else of their own
              key={i}
              type="button"
              className={classes('segment', i === selected && 'is-selected')}
              style={{
                left: percent(startOfSegment(edit, i)),
                width: percent(segmentLength(segment)),
              }}
              aria-label={`片段 ${i + 1}，${audioTime(segmentLength(segment))}`}
              aria-pressed={i === selected}
              onKeyDown={event => {
                if (event.key !== 'Enter') return
                event.preventDefault()
                player.seek(startOfSegment(edit, i))
                onSelect(i)
              }}
            />
          ))}
          <i className="timeline-shade" style={{ left: 0, width: percent(draft.start) }} />
          <i className="timeline-shade" style={{ left: percent(draft.end), right: 0 }} />
          <PlayHead player={player} length={length} frame={frame} />
          <button {...handle('start')} />
          <button {...handle('end')} />
          <div ref={flash} className="timeline-flash" />
        </div>
      </div>
    </div>
  )
}

function Ruler({ length, count }: { length: number; count: number }) {
  return (
    <div className="timeline-ruler num" aria-hidden="true">
      {Array.from({ length: count + 1 }, (_, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the ticks are their places
        <span key={i} style={{ left: `${(i / count) * 100}%` }}>
          {audioTime((i / count) * length)}
        </span>
      ))}
    </div>
  )
}

interface PlayHeadProps {
  player: AudioPlayer
  length: number
  frame: RefObject<HTMLDivElement | null>
}

function PlayHead({ player, length, frame }: PlayHeadProps) {
  const position = Math.min(usePosition(player), length)
  const part = position / length
  useEffect(() => {
    const view = frame.current
    if (!view || !player.state.getState().isPlaying) return
    const x = part * view.scrollWidth
    const isOut = x < view.scrollLeft || x > view.scrollLeft + view.clientWidth
    if (isOut) view.scrollLeft = x
  }, [player, frame, part])
  return <i className="timeline-head" style={{ left: `${part * 100}%` }} />
}

/** The wheel zooms at the pointer; with Shift it scrolls, as everywhere. */
function useZoom(zoom: number, setZoom: (zoom: number) => void): RefObject<HTMLDivElement | null> {
  const frame = useRef<HTMLDivElement>(null)
  const now = useRef({ zoom, setZoom })
  now.current = { zoom, setZoom }
  /** What has to stay where it is: a part of the whole, and its distance from the left edge. */
  const anchor = useRef<{ part: number; x: number } | null>(null)

  useLayoutEffect(() => {
    const view = frame.current
    if (!view) return
    const listen = (event: WheelEvent) => {
      if (event.shiftKey || event.deltaY === 0) return
      event.preventDefault()
      const rate = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 0.03 : 0.002
      const x = event.clientX - view.getBoundingClientRect().left
      anchor.current = { part: (view.scrollLeft + x) / view.scrollWidth, x }
      now.current.setZoom(clamp(now.current.zoom * Math.exp(-event.deltaY * rate), 1, maxZoom))
    }
    view.addEventListener('wheel', listen, { passive: false })
    return () => view.removeEventListener('wheel', listen)
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: after every change of the zoom
  useLayoutEffect(() => {
    const view = frame.current
    if (!view || !anchor.current) return
    view.scrollLeft = anchor.current.part * view.scrollWidth - anchor.current.x
    anchor.current = null
  }, [zoom])
  return frame
}
