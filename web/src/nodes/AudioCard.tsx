import { portValue } from '../model/values'
import { useGraph } from '../store/use-session'
import { type CardProps, useCardHost } from './card'
import './sheet.css'

export function AudioCard({ node }: CardProps) {
  const { session, assetUrl } = useCardHost()
  const assetId = useGraph(session, graph => portValue(graph, node.id, 'output').assetIds[0])
  return (
    <div className="sheet">
      <p className="clip">{node.title || '未命名素材'}</p>
      {assetId ? (
        // biome-ignore lint/a11y/useMediaCaption: the recordings are the user's own
        <audio src={assetUrl(assetId)} preload="none" controls />
      ) : (
        <p className="muted">等待音频</p>
      )}
    </div>
  )
}
