import { Maximize, Minus, Plus, Redo2, Undo2 } from 'lucide-react'
import { zoomLabel } from '../../model/geometry/view'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/Button'
import { useEditor } from '../editor'
import { resetZoom, showAll, zoomBy } from '../view-commands'
import './bars.css'

export function ZoomBar() {
  const editor = useEditor()
  const { session } = editor
  const zoom = useSession(session, ({ view }) => zoomLabel(view.scale))
  const mayUndo = useSession(session, state => state.past.length > 0)
  const mayRedo = useSession(session, state => state.future.length > 0)
  return (
    <div className="bar zoom-bar" role="toolbar" aria-label="画布工具">
      <IconButton
        icon={Undo2}
        label="撤销"
        title="撤销 · Ctrl / Cmd + Z"
        disabled={!mayUndo}
        onClick={session.undo}
      />
      <IconButton
        icon={Redo2}
        label="重做"
        title="重做 · Ctrl / Cmd + Shift + Z"
        disabled={!mayRedo}
        onClick={session.redo}
      />
      <hr />
      <IconButton icon={Minus} label="缩小画布" onClick={() => zoomBy(editor, 1 / 1.2)} />
      <button
        type="button"
        className="btn num zoom-label"
        title="恢复 100%"
        onClick={() => resetZoom(editor)}
      >
        {zoom}
      </button>
      <IconButton icon={Plus} label="放大画布" onClick={() => zoomBy(editor, 1.2)} />
      <IconButton icon={Maximize} label="适应全部对象" onClick={() => showAll(editor)} />
    </div>
  )
}
