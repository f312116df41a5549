import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { ItemBoard } from '../../board/ItemBoard'
import { canvasAddress } from '../../host/addresses'
import type { CanvasRuntime } from '../../host/runtime'
import type { Id } from '../../model/types'
import { CanvasLibrary } from '../../shared-library/CanvasLibrary'
import { CanvasEditor } from '../../stage/CanvasEditor'
import { createCanvasSession } from '../../store/create-session'
import type { CanvasSession } from '../../store/session'
import { useSession } from '../../store/use-session'
import { CanvasBar, CanvasName } from './CanvasBar'
import './editor.css'
import { SaveAlert } from './SaveAlert'

interface Props {
  runtime: CanvasRuntime
  /** Null for a new canvas; the first edit creates it. */
  canvasId: Id | null
  fitOnOpen: boolean
}

/** One canvas, over the whole window. Navigation gives every visit an editor of its own. */
export function EditorPage({ runtime, canvasId, fitOnOpen }: Props) {
  /** The older board stands for a canvas that did not open, until a picture has begun a new one. */
  const [place, setPlace] = useState<'canvas' | 'board' | 'new canvas'>('canvas')
  /** False once another page has the address. */
  const isHere = useRef(true)
  const [session] = useState(() =>
    createCanvasSession({
      request: runtime.request,
      opening: canvasId !== null,
      onCreated: id => isHere.current && runtime.replaceLocation(canvasAddress(id)),
    }),
  )
  const opening = useSession(session, state => state.opening)

  useLayoutEffect(() => {
    isHere.current = true
    if (canvasId) {
      session.open(canvasId).then(isOpen => {
        if (isOpen && isHere.current) runtime.replaceLocation(canvasAddress(canvasId))
        setPlace(isOpen ? 'canvas' : 'board')
      })
    }
    return () => {
      isHere.current = false
    }
  }, [session, canvasId, runtime])
  useEffect(() => guardUnsavedWork(session), [session])

  if (place === 'board') {
    return (
      <ItemBoard
        session={session}
        request={runtime.request}
        onUploaded={() => setPlace('new canvas')}
      />
    )
  }
  return (
    <main className="ai-editor">
      <CanvasEditor
        session={session}
        request={runtime.request}
        fitOnOpen={fitOnOpen || place === 'new canvas'}
      >
        <CanvasName />
        <CanvasBar libraryHref={runtime.libraryHref} />
        <CanvasLibrary />
      </CanvasEditor>
      <SaveAlert session={session} />
      {opening && (
        <p className="canvas-opening loading" role="status">
          正在恢复画布…
        </p>
      )}
    </main>
  )
}

/** Makes the browser, the desktop window and the page's own links ask before work is lost. */
function guardUnsavedWork(session: CanvasSession): () => void {
  const ask = (event: BeforeUnloadEvent) => {
    if (!session.hasUnsavedChanges()) return
    event.preventDefault()
    event.returnValue = '画布仍有未保存内容或任务'
  }
  window.addEventListener('beforeunload', ask)
  return () => {
    window.removeEventListener('beforeunload', ask)
    session.leave()
  }
}
