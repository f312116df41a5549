import { Play } from 'lucide-react'
import { memo, useRef } from 'react'
import { type HistoryEntry, historyFileUrl } from '../../api/history'
import { canvasAddress } from '../../host/addresses'
import { CachedImage } from '../../ui/CachedImage'
import { Icon } from '../../ui/Icon'
import { Link } from '../../ui/Link'
import { RegisterMark } from '../../ui/RegisterMark'
import { TrimMarks } from '../../ui/TrimMarks'
import { useNearby } from '../../ui/use-nearby'
import { CanvasCover } from '../library/CanvasCover'
import { brieflyUpdatedAt } from '../library/updated-at'
import { coverOf, isVideo, statusLabels, timeOf, titleOf } from './entries'

interface Props {
  entry: HistoryEntry
  onOpen: (entry: HistoryEntry) => void
}

/** A canvas leads to the editor, everything else opens its record. */
export const WorkCard = memo(function WorkCard({ entry, onOpen }: Props) {
  const { aiCanvas: canvas } = entry
  const content = (
    <>
      {canvas ? <CanvasCover canvas={canvas} small /> : <Cover entry={entry} />}
      <Caption entry={entry} />
      <TrimMarks />
    </>
  )
  return canvas ? (
    <Link className="work" href={canvasAddress(canvas.id)}>
      {content}
    </Link>
  ) : (
    <button type="button" className="work" onClick={() => onOpen(entry)}>
      {content}
    </button>
  )
})

function Cover({ entry }: { entry: HistoryEntry }) {
  const place = useRef<HTMLDivElement>(null)
  const isNearby = useNearby(place)
  const cover = coverOf(entry)
  return (
    <div ref={place} className="cover is-small">
      {cover && !isVideo(cover) ? (
        <div className="prints">
          <div>
            {isNearby && <CachedImage src={historyFileUrl(cover.id, { width: 512 })} alt="" />}
          </div>
        </div>
      ) : (
        <div className="paper is-empty">
          {cover ? <Icon of={Play} size={20} /> : <RegisterMark />}
        </div>
      )}
    </div>
  )
}

function Caption({ entry }: { entry: HistoryEntry }) {
  const time = timeOf(entry)
  return (
    <>
      <span className="work-title">
        <small>{entry.aiCanvas ? '画布' : '生成'}</small>
        <span className="clip">{titleOf(entry)}</span>
      </span>
      <span className="work-state">
        <time className="num" dateTime={time}>
          {brieflyUpdatedAt(time)}
        </time>
        <span data-status={entry.status}>{statusLabels[entry.status] ?? entry.status}</span>
      </span>
    </>
  )
}
