import { portValue } from '../model/values'
import { useGraph } from '../store/use-session'
import { type CardProps, useCardHost } from './card'
import { Face } from './ImageCard'
import { Placeholder } from './Placeholder'
import './print.css'

export function VideoCard({ node, isEditable }: CardProps) {
  const { session, assetUrl } = useCardHost()
  const assetId = useGraph(session, graph => portValue(graph, node.id, 'output').assetIds[0])
  return (
    <figure className="print">
      <Face node={node} height={(node.width * 9) / 16}>
        {assetId ? (
          // biome-ignore lint/a11y/useMediaCaption: the films are the user's own
          <video
            src={assetUrl(assetId)}
            poster={assetUrl(assetId, { cover: true })}
            preload="none"
            controls
          />
        ) : (
          <Placeholder node={node} isEditable={isEditable}>
            选择本地文件
          </Placeholder>
        )}
      </Face>
      <figcaption className="caption">
        <span className="clip">{node.title || '未命名素材'}</span>
      </figcaption>
    </figure>
  )
}
