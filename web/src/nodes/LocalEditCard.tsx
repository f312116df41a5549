import { useEditor } from '../canvas/editor'
import { inputAssets, portValue } from '../model/flow/values'
import { useGraph } from '../store/use-session'
import type { CardProps } from './card'
import './sheet.css'

/** The picture of which a region is worked on, with the edited region once it is back in place. */
export function LocalEditCard({ node }: CardProps) {
  const { session, assetUrl } = useEditor()
  const source = useGraph(session, graph => inputAssets(graph, node.id, 'source')[0])
  const whole = useGraph(session, graph => portValue(graph, node.id, 'output').assetIds[0])
  const shown = whole ?? source
  const waiting = node.cropAssetId ? '等待局部结果' : '尚未框选区域'
  return (
    <div className="mask-source">
      {shown && <img src={assetUrl(shown, { width: 512 })} alt="局部编辑" loading="lazy" />}
      <p className="muted">{whole ? '已拼贴到原位' : source ? waiting : '请先连接原图'}</p>
    </div>
  )
}
