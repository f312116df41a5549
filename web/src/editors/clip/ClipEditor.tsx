import { trimClip } from '../../api/media'
import { addExtracted } from '../../canvas/commands/cards'
import { useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { portValue } from '../../model/flow/values'
import type { Range } from '../../model/media/clip-range'
import { useGraph } from '../../store/use-session'
import { ClipDialog } from './ClipDialog'

/** Puts a clip of a card's film on a card of its own. */
export function ClipEditor({ node, time, duration }: EditorProps<'clip'>) {
  const editor = useEditor()
  const { session, request } = editor
  const assetId = useGraph(session, graph => portValue(graph, node.id, 'output').assetIds[0])
  const save = async (range: Range, signal: AbortSignal) => {
    const { canvasId } = session.state.getState()
    const clip = await trimClip(request, canvasId ?? '', { assetId, ...range }, signal)
    const failure = await addExtracted(editor, node.id, 'output', clip)
    if (failure) return `片段已截取，但${failure}`
    editor.notify('片段已保存，并已连接视频展示节点', { isSuccess: true })
  }
  return (
    <ClipDialog
      url={editor.assetUrl(assetId)}
      title={node.title || '未命名素材'}
      time={time}
      duration={duration}
      onClose={() => editor.close(node.id)}
      onSave={save}
    />
  )
}
