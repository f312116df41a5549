import { Trash2 } from 'lucide-react'
import { memo } from 'react'
import { canvasAddress } from '../../host/addresses'
import type { CanvasDocument } from '../../model/types'
import { Icon } from '../../ui/Icon'
import { Link } from '../../ui/Link'
import { TrimMarks } from '../../ui/TrimMarks'
import { CanvasCover } from './CanvasCover'
import { CanvasTitle } from './CanvasTitle'
import { updatedAt } from './updated-at'

interface Props {
  canvas: CanvasDocument
  request: typeof fetch
  onChange: (canvas: CanvasDocument) => void
  onDelete: (canvas: CanvasDocument) => void
}

export const CanvasCard = memo(function CanvasCard(props: Props) {
  const { canvas, request, onChange, onDelete } = props
  return (
    <>
      <Link href={canvasAddress(canvas.id)} aria-label={`打开画布 ${canvas.title}`}>
        <CanvasCover key={canvas.revision} canvas={canvas} />
      </Link>
      <div className="canvas-caption">
        <CanvasTitle canvas={canvas} request={request} onChange={onChange} />
        <button
          type="button"
          className="delete"
          aria-label={`删除画布 ${canvas.title}`}
          title="删除画布"
          onClick={() => onDelete(canvas)}
        >
          <Icon of={Trash2} />
        </button>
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
