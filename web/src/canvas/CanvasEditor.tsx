import type { CanvasSession } from '../store/session'
import { useSession } from '../store/use-session'
import './canvas-editor.css'

export interface CanvasEditorProps {
  session: CanvasSession
  request: typeof fetch
  /** Shows everything once the canvas is open. */
  fitOnOpen?: boolean
  /** Only to look at: nothing runs, nothing is marked, no assistant. */
  preview?: boolean
}

/** The stage of one canvas. It fills the positioned element around it. */
export function CanvasEditor({ session }: CanvasEditorProps) {
  const opening = useSession(session, state => state.opening)
  const isEmpty = useSession(session, ({ graph }) => !graph.nodes.length && !graph.notes?.length)
  return <div className="stage">{isEmpty && !opening && <p>空白画布</p>}</div>
}
