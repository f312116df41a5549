import type { CanvasState } from '../model/types'
import { createCanvasSession } from './create-session'
import type { CanvasSession } from './session'

/** A graph that is no canvas of this program: it can be looked at, and nothing of it is stored. */
export function createPreviewSession(
  request: typeof fetch,
  { dataflow: graph, background = 'dots' }: Pick<CanvasState, 'dataflow' | 'background'>,
): CanvasSession {
  const session = createCanvasSession({ request })
  session.state.setState({ graph, background, editable: false })
  return session
}
