import { saveAudio } from '../../canvas/commands/cards'
import { useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { portValue } from '../../model/flow/values'
import { useGraph } from '../../store/use-session'
import { AudioEditor } from './AudioEditor'

/** Edits the sound on a card, or makes an edited copy of it. */
export function SoundEditor({ node, copyId }: EditorProps<'sound'>) {
  const editor = useEditor()
  const sound = useGraph(editor.session, graph => portValue(graph, node.id, 'output'))
  const [assetId] = sound.assetIds
  return (
    <AudioEditor
      assetId={assetId}
      url={editor.assetUrl(assetId)}
      title={node.title || '未命名素材'}
      request={editor.request}
      edit={sound.audioEdit}
      onClose={() => editor.close(node.id)}
      onSave={(edit, asNode) => saveAudio(editor, node.id, edit, asNode ? copyId : undefined)}
    />
  )
}
