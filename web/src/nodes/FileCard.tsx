import { mediaPortType } from '../model/nodes/kinds'
import { AudioCard } from './audio/AudioCard'
import type { CardProps } from './card'
import { Placeholder } from './Placeholder'
import { ImageCard } from './picture/ImageCard'
import './sheet.css'
import { VideoCard } from './video/VideoCard'

/** A file shows itself as what it holds; text and everything else by its name and first words. */
export function FileCard(props: CardProps) {
  const { node, isEditable } = props
  if (!node.assetId) {
    return (
      <Placeholder node={node} isEditable={isEditable}>
        选择本地文件
      </Placeholder>
    )
  }
  const type = mediaPortType(node.data?.mimeType)
  if (type === 'Image') return <ImageCard {...props} />
  if (type === 'Video') return <VideoCard {...props} />
  if (type === 'Audio') return <AudioCard {...props} />
  return (
    <div className="sheet">
      <p className="clip">{node.title || '未命名素材'}</p>
      <p className="excerpt muted" data-scrolls="">
        {node.transcript}
      </p>
    </div>
  )
}
