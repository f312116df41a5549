import { portValue } from '../model/values'
import { useGraph } from '../store/use-session'
import { type CardProps, useCardHost } from './card'
import { Placeholder } from './Placeholder'
import './sheet.css'

export function AudioCard({ node, isEditable }: CardProps) {
  const { session, assetUrl } = useCardHost()
  const assetId = useGraph(session, graph => portValue(graph, node.id, 'output').assetIds[0])
  if (!assetId) {
    return (
      <Placeholder node={node} isEditable={isEditable}>
        选择本地文件
      </Placeholder>
    )
  }
  return (
    <div className="sheet">
      <p className="clip">{node.title || '未命名素材'}</p>
      {/* biome-ignore lint/a11y/useMediaCaption: the recordings are the user's own */}
      <audio src={assetUrl(assetId)} preload="none" controls />
    </div>
  )
}
