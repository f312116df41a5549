import { ChevronLeft, ChevronRight, Download, Layers } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { overlap, type Size } from '../model/geometry/box'
import { cardWidth } from '../model/geometry/cards'
import { boxOnScreen } from '../model/geometry/view'
import type { DataflowNode } from '../model/types'
import { activeIndexIn, inputAssets, shownAssets } from '../model/values'
import { useGraph } from '../store/use-session'
import { IconButton } from '../ui/Button'
import { Icon } from '../ui/Icon'
import { type CardProps, useCardHost } from './card'
import { Picture, useIsNear } from './Picture'
import { Placeholder } from './Placeholder'
import { usePictureSize } from './picture-size'
import './print.css'
import { Stack } from './Stack'

/** Pictures lie on the table as prints. */
export function ImageCard(props: CardProps) {
  const { node, isEditable, spread } = props
  const { session } = useCardHost()
  const isExpand = node.kind === 'image-expand'
  const shown = useGraph(session, graph => shownAssets(graph, node))
  const source = useGraph(session, graph => isExpand && inputAssets(graph, node.id, 'source')[0])
  const width = useGraph(session, graph => cardWidth(graph, node))
  const index = activeIndexIn(node, shown)
  const active = shown[index] || source || undefined
  const isNear = useIsNear({ ...node, width })
  const size = usePictureSize(node, active, shown.length === 1, isNear)
  const height = size ? (width * size.height) / size.width : (width * 9) / 16
  const box = { x: node.x, y: node.y, width, height }
  const title = isExpand ? '扩图' : node.title || '未命名素材'

  return (
    <figure className="print">
      <Face node={node} height={height} isSpread={spread !== undefined}>
        {shown.length > 1 && (
          <Stack
            pictures={[...shown.slice(index), ...shown.slice(0, index)]}
            box={box}
            spread={spread}
          />
        )}
        {active && !spread && <Picture assetId={active} box={box} source={size} alt={title} />}
        {!active && (
          <Placeholder node={node} isEditable={isEditable && !isExpand}>
            {isExpand ? '连接原图' : '导入图像或连接图像端口'}
          </Placeholder>
        )}
      </Face>
      <Caption {...props} title={title} count={shown.length} index={index} size={size} />
      <Actions {...props} assetId={active} height={height} />
    </figure>
  )
}

interface CaptionProps extends CardProps {
  title: string
  count: number
  index: number
  size?: Size
}

function Caption({ node, isEditable, title, count, index, size }: CaptionProps) {
  const { actions } = useCardHost()
  const step = (by: number) => {
    const activeIndex = (index + by + count) % count
    actions.update(node.id, item => ({ ...item, activeIndex }))
  }
  return (
    <figcaption className="caption">
      {count > 1 && (
        <span className="count num" title="单击展开图像牌堆">
          <Icon of={Layers} />
          {count}
        </span>
      )}
      <span className="clip">{title}</span>
      {count > 2 ? (
        <span className="steps">
          <IconButton
            icon={ChevronLeft}
            label="上一张"
            disabled={!isEditable}
            onClick={() => step(-1)}
          />
          <IconButton
            icon={ChevronRight}
            label="下一张"
            disabled={!isEditable}
            onClick={() => step(1)}
          />
        </span>
      ) : (
        size && <span className="detail num">{`${size.width} × ${size.height}`}</span>
      )}
    </figcaption>
  )
}

/** What can be done with the picture, as words below it. */
function Actions({
  node,
  isSelected,
  hasActions,
  assetId,
  height,
}: CardProps & { assetId?: string; height: number }) {
  const { settled, assetUrl } = useCardHost()
  const isInSight = useStore(settled, ({ view, stage }) => {
    const card = boxOnScreen({ x: node.x, y: node.y, width: node.width, height }, view)
    return overlap(card, { x: 0, y: 0, ...stage })
  })
  if (!isSelected || !hasActions || !isInSight || !assetId) return null
  return (
    <div className="print-actions">
      <a className="btn" href={assetUrl(assetId)} download title="下载文件">
        <Icon of={Download} />
        下载
      </a>
    </div>
  )
}

interface FaceProps {
  node: DataflowNode
  height: number
  isSpread?: boolean
  children: ReactNode
}

/** Where the picture or film lies. The card's ports sit beside its middle. */
export function Face({ node, height, isSpread, children }: FaceProps) {
  const { watchPicture } = useCardHost()
  const face = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (face.current) return watchPicture(node.id, face.current)
  }, [watchPicture, node.id])
  return (
    <div
      ref={face}
      className="face"
      style={{ height }}
      data-picture=""
      data-spread={isSpread ? '' : undefined}
    >
      {children}
    </div>
  )
}
