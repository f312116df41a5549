import { useEffect, useState } from 'react'
import { createEditor, type Editor, EditorProvider } from '../canvas/editor'
import { showAll } from '../canvas/view-commands'
import type { Background, Dataflow } from '../model/types'
import { createPreviewSession } from '../store/preview-session'
import { ZoomBar } from './bars/ZoomBar'
import { Stage } from './Stage'

interface Props {
  graph: Dataflow
  background?: Background
  request: typeof fetch
  /** Where the files of the graph are. */
  assetUrl: Editor['assetUrl']
  /** A picture of it: nothing can be moved, played or read aloud. */
  isStill?: boolean
}

/** A graph as it looks on a canvas, all of it in sight. It fills the positioned element around it. */
export function CanvasPreview({ graph, background, request, assetUrl, isStill }: Props) {
  const [editor] = useState(() =>
    createEditor({
      session: createPreviewSession(request, { dataflow: graph, background }),
      request,
      assetUrl,
      preview: true,
    }),
  )
  useEffect(() => keepAllInSight(editor), [editor])
  return (
    <EditorProvider value={editor}>
      <div inert={isStill}>
        <Stage />
      </div>
      {!isStill && <ZoomBar />}
    </EditorProvider>
  )
}

/** Cards tell their sizes later, and grow with their pictures. Once the user has moved the view, it is theirs. */
function keepAllInSight(editor: Editor): () => void {
  const { viewport, scene } = editor
  let fitted = viewport.target
  const show = () => {
    if (viewport.target !== fitted) return
    showAll(editor, { jump: true })
    fitted = viewport.target
  }
  show()
  return scene.subscribe(show)
}
