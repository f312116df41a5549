import { useEffect, useState } from 'react'
import { Assistant } from '../assistant/Assistant'
import { createAssistant } from '../assistant/create-assistant'
import { createEditor, EditorProvider } from '../canvas/editor'
import { followFeedback } from '../canvas/feedback'
import { showAll } from '../canvas/view-commands'
import type { CanvasSession } from '../store/session'
import { useSession } from '../store/use-session'
import { Question } from './bars/Question'
import { SelectionBar } from './bars/SelectionBar'
import { StatusLine } from './bars/StatusLine'
import { ZoomBar } from './bars/ZoomBar'
import { Palette } from './palette/Palette'
import { Stage } from './Stage'

export interface CanvasEditorProps {
  session: CanvasSession
  request: typeof fetch
  /** Shows everything once the canvas is open. */
  fitOnOpen?: boolean
  /** Only to look at: nothing runs, nothing is marked, no assistant. */
  preview?: boolean
}

/** The stage of one canvas with its bars. It fills the positioned element around it. */
export function CanvasEditor({ session, request, fitOnOpen, preview }: CanvasEditorProps) {
  const [editor] = useState(() => createEditor({ session, request, preview }))
  const [assistant] = useState(() => (preview ? undefined : createAssistant(editor)))
  const isOpen = useSession(session, ({ canvasId, opening }) => canvasId !== null && !opening)

  useEffect(() => followFeedback(editor), [editor])
  useEffect(() => editor.work.dispose, [editor])
  useEffect(() => {
    if (!isOpen || !(fitOnOpen || preview)) return
    // Cards tell their sizes a frame after they have been drawn.
    const timer = setTimeout(showAll, 50, editor)
    return () => clearTimeout(timer)
  }, [editor, isOpen, fitOnOpen, preview])
  useEffect(() => {
    if (preview) return
    const load = () => editor.catalog.load()
    load()
    window.addEventListener('focus', load)
    return () => window.removeEventListener('focus', load)
  }, [editor, preview])

  return (
    <EditorProvider value={editor}>
      <Stage />
      {!preview && <Palette />}
      <ZoomBar />
      <SelectionBar />
      {assistant && <Assistant assistant={assistant} />}
      <StatusLine />
      <Question />
    </EditorProvider>
  )
}
