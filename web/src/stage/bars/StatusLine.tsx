import { X } from 'lucide-react'
import { useEditor, useEditorState } from '../../canvas/editor'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/Button'
import './bars.css'

/** What the last operation had to say. */
export function StatusLine() {
  const { session } = useEditor()
  const message = useSession(session, state => state.status)
  const panel = useEditorState(state => state.panel)
  if (!message) return null
  // Above the assistant, or beside it.
  const place = panel?.widened
    ? { left: `calc(50% - ${panel.width / 2}px)` }
    : { bottom: (panel?.height ?? 36) + 24 }
  return (
    <div className="bar status-line" role="status" data-writes-on="everywhere" style={place}>
      <span>{message}</span>
      <IconButton icon={X} label="关闭提示" onClick={() => session.setStatus('')} />
    </div>
  )
}
