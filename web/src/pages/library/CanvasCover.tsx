import { Play } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import { canvasAssetUrl } from '../../api/assets'
import { type CoverMedia, coverDiagram, coverMedia, coverNote } from '../../model/document/cover'
import type { CanvasDocument } from '../../model/types'
import { CachedImage } from '../../ui/CachedImage'
import { FaultBoundary } from '../../ui/FaultBoundary'
import { Icon } from '../../ui/Icon'
import { useNearby } from '../../ui/use-nearby'
import './canvas-cover.css'
import { CoverDiagram } from './CoverDiagram'

/** Inside the border of a small cover. */
const smallRoom = { width: 162, height: 112 }

type Covered = Pick<CanvasDocument, 'id' | 'state'>

interface Props {
  canvas: Covered
  /** For lists with many works in a row. */
  small?: boolean
}

/** What stands for a canvas: up to three pictures, else its top note, else its graph in small. */
export function CanvasCover({ canvas, small = false }: Props) {
  const place = useRef<HTMLDivElement>(null)
  const isNearby = useNearby(place)
  return (
    <div ref={place} className={small ? 'cover is-small' : 'cover'} aria-hidden="true">
      {isNearby && (
        <FaultBoundary fallback={<div className="paper is-empty">画布</div>}>
          <Content canvas={canvas} small={small} />
        </FaultBoundary>
      )}
    </div>
  )
}

function Content({ canvas, small }: Required<Props>) {
  const [failed, setFailed] = useState<ReadonlySet<string>>(new Set())
  const media = useMemo(() => coverMedia(canvas.state), [canvas.state])
  const shown = media.filter(({ assetId }) => !failed.has(assetId)).slice(0, 3)
  if (shown.length === 0) return <Text canvas={canvas} small={small} />

  const url = ({ assetId }: CoverMedia) =>
    canvasAssetUrl(canvas.id, assetId, { width: 512, cover: true })
  return (
    <div className={`prints is-${shown.length} ${small ? 'left' : arrangement(canvas.id)}`}>
      {shown.map(picture => (
        <div key={picture.assetId}>
          <CachedImage
            src={url(picture)}
            alt=""
            onError={() => setFailed(new Set([...failed, picture.assetId]))}
          />
          {picture.isVideo && (
            <span className="play">
              <Icon of={Play} />
            </span>
          )}
        </div>
      ))}
    </div>
  )
}

/** Three pictures lie in one of three ways, always the same for one canvas. */
function arrangement(canvasId: string): string {
  const sum = [...canvasId].reduce((total, letter) => total + letter.charCodeAt(0), 0)
  return ['top', 'left', 'bottom'][sum % 3]
}

function Text({ canvas, small }: Required<Props>) {
  const note = coverNote(canvas.state)
  if (note) {
    return (
      <div className={note.text ? 'paper' : 'paper is-title'} data-light>
        <p>
          <b>{note.title}</b>
          {note.text}
        </p>
      </div>
    )
  }
  const diagram = canvas.state.dataflow && coverDiagram(canvas.state.dataflow)
  return diagram ? (
    <CoverDiagram diagram={diagram} room={small ? smallRoom : undefined} />
  ) : (
    <div className="paper is-empty">空白画布</div>
  )
}
