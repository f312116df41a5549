import { memo } from 'react'
import { canvasAddress } from '../../host/addresses'
import type { CanvasDocument } from '../../model/types'
import { Link } from '../../ui/Link'
import { TrimMarks } from '../../ui/TrimMarks'
import { CanvasCover } from './CanvasCover'
import { CanvasTitle } from './CanvasTitle'
import { updatedAt } from './updated-at'

interface Props {
  canvas: CanvasDocument
  request: typeof fetch
  onChange: (canvas: CanvasDocument) => void
}

export const CanvasCard = memo(function CanvasCard({ canvas, request, onChange }: Props) {
  return (
    <>
      <Link href={canvasAddress(canvas.id)} aria-label={`打开画布 ${canvas.title}`}>
        <CanvasCover key={canvas.revision} canvas={canvas} />
      </Link>
      <div className="canvas-caption">
        <CanvasTitle canvas={canvas} request={request} onChange={onChange} />
        <time
          className="num"
          dateTime={canvas.updatedAt}
          title={new Date(canvas.updatedAt).toLocaleString('zh-CN')}
        >
          {updatedAt(canvas.updatedAt)}
        </time>
      </div>
      <TrimMarks />
    </>
  )
})
