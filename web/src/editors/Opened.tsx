import { type ComponentType, useEffect } from 'react'
import { useEditor, useEditorState } from '../canvas/editor'
import type { EditorProps, Open, OpenEditors } from '../canvas/open'
import { indexOf } from '../model/flow/graph-index'
import { useGraph } from '../store/use-session'
import { FaultBoundary } from '../ui/FaultBoundary'
import { SoundEditor } from './audio/SoundEditor'
import { ClipEditor } from './clip/ClipEditor'
import { PictureCrop } from './crop/PictureCrop'
import { CutoutOrder } from './cutout/CutoutOrder'
import { ExpandEditor } from './expand/ExpandEditor'
import { MaskEditor } from './mask/MaskEditor'
import { ComparedPictures } from './preview/ComparedPictures'
import { FilmPreview } from './preview/FilmPreview'
import { PicturesPreview } from './preview/PicturesPreview'
import { RegionEditor } from './region/RegionEditor'
import { VoiceCloning } from './voice/VoiceCloning'
import { Workbench } from './workbench/Workbench'

/** Each editor is a folder beside this file, with a line in `OpenEditors` and one here. */
const editors: { [What in keyof OpenEditors]: ComponentType<EditorProps<What>> } = {
  points: CutoutOrder,
  crop: PictureCrop,
  mask: MaskEditor,
  region: RegionEditor,
  workbench: Workbench,
  expand: ExpandEditor,
  pictures: PicturesPreview,
  compared: ComparedPictures,
  film: FilmPreview,
  clip: ClipEditor,
  sound: SoundEditor,
  voice: VoiceCloning,
}

const isEditor = (open: Open | null): open is Open<keyof OpenEditors> =>
  open !== null && Object.hasOwn(editors, open.what)

/** The editor that lies open over the canvas. It stays when its card is out of sight or folded. */
export function Opened() {
  const { session } = useEditor()
  const open = useEditorState(state => state.open)
  const node = useGraph(session, graph => indexOf(graph).nodes.get(open?.id ?? ''))
  if (!isEditor(open) || !node) return null
  const Editor = editors[open.what] as ComponentType<Open & { node: typeof node }>
  return (
    <FaultBoundary key={`${open.what} ${open.id}`} fallback={<BrokenEditor />}>
      <Editor {...open} node={node} />
    </FaultBoundary>
  )
}

/** Gives the canvas back when an editor failed. */
function BrokenEditor() {
  const editor = useEditor()
  useEffect(() => {
    editor.close()
    editor.notify('编辑器无法显示，内容已保留')
  }, [editor])
  return null
}
