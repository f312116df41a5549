import { useRef, useState } from 'react'
import { messageOf } from '../../api/request'
import { clipFrom, clipTime, type Range, shortestClip } from '../../model/media/clip-range'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Film, lastMoment } from '../../ui/Film'
import { Panel } from '../Panel'
import '../range.css'
import { useRange } from '../use-range'
import './clip.css'

interface Props {
  url: string
  title: string
  /** What the card shows now; the clip begins there. */
  time: number
  duration: number
  onClose: () => void
  /** Makes the clip; what it resolves with is said in the dialog, nothing closes it. */
  onSave: (range: Range, signal: AbortSignal) => Promise<string | undefined>
}

/** Takes a clip out of a film. */
export function ClipDialog({ url, title, time, duration, onClose, onSave }: Props) {
  const video = useRef<HTMLVideoElement>(null)
  const [range, setRange] = useState(() => clipFrom(time, duration))
  const [position, setPosition] = useState(range.start)
  const [isBusy, setBusy] = useState(false)
  const cutting = useRef<AbortController>(null)
  const [message, setMessage] = useState('')
  const [error, setError] = useState('')

  const stayInside = (film: HTMLVideoElement) => {
    if (film.currentTime < range.end || film.paused) return
    film.pause()
    film.currentTime = range.end
  }
  const save = async () => {
    setError('')
    setMessage('')
    if (!(range.start < range.end)) return setError('请设置有效的起止时间')
    setBusy(true)
    cutting.current = new AbortController()
    try {
      const rest = await onSave(range, cutting.current.signal)
      if (rest) setMessage(rest)
      else onClose()
    } catch (failure) {
      setError(messageOf(failure, '截取失败'))
    } finally {
      setBusy(false)
    }
  }
  return (
    <Panel
      title="截取片段"
      subject={title}
      className="clip-dialog"
      onClose={() => !isBusy && onClose()}
      footer={
        <>
          {message && (
            <p className="hint" role="status">
              {message}
            </p>
          )}
          <ErrorLine>{error}</ErrorLine>
          <Button
            onClick={() => {
              cutting.current?.abort()
              onClose()
            }}
          >
            取消
          </Button>
          <Button kind="seal" disabled={!(range.start < range.end)} busy={isBusy} onClick={save}>
            {isBusy ? '处理中…' : '保存片段'}
          </Button>
        </>
      }
    >
      <Film
        ref={video}
        src={url}
        controls
        onLoadedMetadata={event => {
          event.currentTarget.currentTime = range.start
        }}
        onPlay={({ currentTarget: film }) => {
          if (film.paused) return // it only shows what was sought
          const last = range.end - 2 * lastMoment
          const isInside = film.currentTime >= range.start && film.currentTime < last
          if (!isInside) film.currentTime = range.start
        }}
        onTimeUpdate={({ currentTarget: film }) => {
          stayInside(film)
          setPosition(film.currentTime)
        }}
      />
      <RangeBar
        range={range}
        duration={duration}
        position={position}
        onMove={(moved, to) => {
          setRange(moved)
          if (!video.current) return
          video.current.pause()
          video.current.currentTime = to
        }}
      />
    </Panel>
  )
}

interface RangeBarProps {
  range: Range
  duration: number
  position: number
  /** With the time of the end that moved. */
  onMove: (range: Range, to: number) => void
}

function RangeBar({ range, duration, position, onMove }: RangeBarProps) {
  const percent = (time: number) => `${(time / duration) * 100}%`
  const { track, handle } = useRange({
    range,
    duration,
    shortest: shortestClip,
    labels: { start: '片段开始', end: '片段结束' },
    timeText: clipTime,
    edgeNear: time => (time - range.start <= range.end - time ? 'start' : 'end'),
    onMove: (moved, edge) => onMove(moved, moved[edge]),
  })
  return (
    <div className="range-bar" role="group" aria-label="片段范围">
      <div {...track}>
        <i style={{ left: percent(range.start), right: percent(duration - range.end) }} />
        <b style={{ left: percent(position) }} />
        <button {...handle('start')} />
        <button {...handle('end')} />
      </div>
      <p className="num">
        <span>开始 {clipTime(range.start)}</span>
        <span>
          结束 {clipTime(range.end)} / {clipTime(duration)}
        </span>
      </p>
    </div>
  )
}
