import { useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { portValue } from '../../model/flow/values'
import { useGraph } from '../../store/use-session'
import { Film } from '../../ui/Film'
import { Panel } from '../Panel'
import './video-preview.css'

/** A film as large as the window, with sound and all controls. */
export function FilmPreview({ node }: EditorProps<'film'>) {
  const { session, assetUrl, close } = useEditor()
  const assetId = useGraph(session, graph => portValue(graph, node.id, 'output').assetIds[0])
  return (
    <Panel
      title="视频预览"
      subject={node.title || '未命名素材'}
      className="video-preview"
      onClose={() => close(node.id)}
    >
      <Film src={assetUrl(assetId)} autoPlay controls />
    </Panel>
  )
}
