import { useEditor, useEditorState } from '../canvas/editor'
import { SharedLibrary } from './SharedLibrary'

/** The library over an open canvas. */
export function CanvasLibrary() {
  const editor = useEditor()
  const open = useEditorState(state => (state.open?.what === 'library' ? state.open : null))
  if (!open) return null
  return (
    <SharedLibrary
      request={editor.request}
      editor={editor}
      publishes={open.publishes}
      onClose={() => editor.close()}
    />
  )
}
