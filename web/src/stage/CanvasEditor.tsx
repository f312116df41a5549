import { type ReactNode, useEffect, useState } from 'react'
import { Assistant } from '../assistant/Assistant'
import { createAssistant } from '../assistant/create-assistant'
import { resumeLocalPreviews } from '../canvas/commands/local-previews'
import { createEditor, type Editor, EditorProvider } from '../canvas/editor'
import { followFeedback } from '../canvas/feedback'
import { showAll, showStart } from '../canvas/view-commands'
import type { CanvasSession } from '../store/session'
import { useSession } from '../store/use-session'
import { FaultBoundary } from '../ui/FaultBoundary'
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
  /** What the page puts over the stage. It may use the editor. */
  children?: ReactNode
}

/** Cards tell their sizes together, a frame after they have been drawn. */
function onceMeasured(editor: Editor, act: (editor: Editor) => void): (() => void) | undefined {
  const { state } = editor.measures
  if (state.getState().sizes.size > 0) return void act(editor)
  const stop = state.subscribe(() => {
    stop()
    act(editor)
  })
  return stop
}

/** The stage of one canvas with its bars. It fills the positioned element around it. */
export function CanvasEditor({ session, request, fitOnOpen, children }: CanvasEditorProps) {
  const [editor] = useState(() => createEditor({ session, request }))
  const [assistant] = useState(() => createAssistant(editor))
  const isOpen = useSession(session, ({ canvasId, opening }) => canvasId !== null && !opening)

  useEffect(() => followFeedback(editor), [editor])
  useEffect(() => editor.work.dispose, [editor])
  useEffect(() => editor.stitches.follow(), [editor])
  useEffect(() => {
    if (!isOpen) return
    editor.edits.resume()
    editor.boardJobs.resume()
    resumeLocalPreviews(editor)
  }, [editor, isOpen])
  useEffect(() => {
    const { revision, past } = session.state.getState()
    // The first edit makes a canvas, too; its view is the user's.
    const isUntouched = revision === 0 && past.length === 0
    if (!isOpen || !(fitOnOpen || isUntouched) || editor.items().length === 0) return
    return onceMeasured(editor, fitOnOpen ? showAll : showStart)
  }, [editor, session, isOpen, fitOnOpen])
  useEffect(() => {
    const load = () => editor.catalog.load()
    load()
    window.addEventListener('focus', load)
    return () => window.removeEventListener('focus', load)
  }, [editor])

  return (
    <EditorProvider value={editor}>
      <Stage />
      <Palette />
      <ZoomBar />
      <SelectionBar />
      <FaultBoundary fallback={null}>
        <Assistant assistant={assistant} />
      </FaultBoundary>
      <StatusLine />
      <Question />
      {children}
    </EditorProvider>
  )
}
