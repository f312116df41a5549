import { X } from 'lucide-react'
import { useEditor } from '../../canvas/editor'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/Button'
import './bars.css'

/** What the last operation had to say. */
export function StatusLine() {
  const { session } = useEditor()
  const message = useSession(session, state => state.status)
  if (!message) return null
  return (
    <div className="bar status-line" role="status">
      <span>{message}</span>
      <IconButton icon={X} label="关闭提示" onClick={() => session.setStatus('')} />
    </div>
  )
}
