import { Download, Layers } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { cardWidth } from '../model/geometry/cards'
import type { DataflowNode, Id } from '../model/types'
import { activeIndexIn, inputAssets, shownAssets } from '../model/values'
import { useGraph } from '../store/use-session'
import { Icon } from '../ui/Icon'
import { type CardProps, useCardHost } from './card'
import { Picture, useIsNear } from './Picture'
import { usePictureSize } from './picture-size'
import './print.css'

/** Pictures lie on the table as prints. */
export function ImageCard({ node, isSelected, hasActions }: CardProps) {
  const { session, assetUrl } = useCardHost()
  const shown = useGraph(session, graph => shownAssets(graph, node))
  const preview = useGraph(session, graph =>
    node.kind === 'image-expand' ? inputAssets(graph, node.id, 'source')[0] : undefined,
  )
  const width = useGraph(session, graph => cardWidth(graph, node))
  const active: Id | undefined = shown[activeIndexIn(node, shown)] ?? preview
  const isNear = useIsNear({ ...node, width })
  const size = usePictureSize(node, active, shown.length === 1, isNear)
  const height = size ? (width * size.height) / size.width : (width * 9) / 16
  const title = node.kind === 'image-expand' ? '扩图' : node.title || '未命名素材'

  return (
    <figure className="print">
      <Face node={node} height={height}>
        {active && (
          <Picture
            assetId={active}
            box={{ x: node.x, y: node.y, width, height }}
            source={size}
            alt={title}
          />
        )}
      </Face>
      <figcaption className="caption">
        {shown.length > 1 && (
          <span className="count num">
            <Icon of={Layers} />
            {shown.length}
          </span>
        )}
        <span className="clip">{title}</span>
        {size && <span className="detail num">{`${size.width} × ${size.height}`}</span>}
      </figcaption>
      {isSelected && hasActions && active && (
        <div className="print-actions">
          <a className="btn" href={assetUrl(active)} download title="下载文件">
            <Icon of={Download} />
            下载
          </a>
        </div>
      )}
    </figure>
  )
}

interface FaceProps {
  node: DataflowNode
  height: number
  children: ReactNode
}

/** Where the picture or film lies. The card's ports sit beside its middle. */
export function Face({ node, height, children }: FaceProps) {
  const { watchPicture } = useCardHost()
  const face = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (face.current) return watchPicture(node.id, face.current)
  }, [watchPicture, node.id])
  return (
    <div ref={face} className="face" style={{ height }}>
      {children}
    </div>
  )
}
