import { useEditor } from '../canvas/editor'
import { inputAssets } from '../model/flow/values'
import { useGraph } from '../store/use-session'
import type { CardProps } from './card'
import './sheet.css'

/** The picture whose selections a mask node holds. */
export function MaskCard({ node }: CardProps) {
  const { session, assetUrl } = useEditor()
  const source = useGraph(session, graph => inputAssets(graph, node.id, 'source')[0])
  const count = node.selections?.length ?? 0
  return (
    <div className="mask-source">
      {source && <img src={assetUrl(source, { width: 512 })} alt="原图" loading="lazy" />}
      <p className="muted num">{source ? `${count} 个选区` : '等待原图'}</p>
    </div>
  )
}
