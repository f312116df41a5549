import { ChevronLeft, ChevronRight, Layers } from 'lucide-react'
import type { Size } from '../../model/geometry/box'
import type { DataflowNode, Id } from '../../model/types'
import { IconButton } from '../../ui/Button'
import { Icon } from '../../ui/Icon'
import { Elapsed, type PictureStatus, useModelLabel } from './status'

interface Props {
  node: DataflowNode
  title: string
  count: number
  assetId?: Id
  size?: Size
  status: PictureStatus
  /** Shows another picture of the stack; missing where nothing may be changed. */
  onStep?: (by: 1 | -1) => void
}

/** What there is to know about a picture, in one line below it. */
export function Caption({ node, title, count, assetId, size, status, onStep }: Props) {
  const model = useModelLabel(assetId)
  const isOpenable = count === 2 ? '两张图像 · 划像对比' : '单击展开图像牌堆'
  const figures = [
    count === 1 && size && `${size.width} × ${size.height}`,
    assetId && status.text,
    assetId && status.detail,
  ].filter(Boolean)
  return (
    <figcaption className="caption">
      {count > 1 ? (
        <span className="count num" title={isOpenable} data-spreads={count > 2 || undefined}>
          <Icon of={Layers} />
          {count}
        </span>
      ) : (
        <span className="clip num">{title}</span>
      )}
      {model && (
        <span className="clip muted" title={`生成模型：${model}`}>
          {model}
        </span>
      )}
      <span className="detail num" title={node.error}>
        {figures.length > 0 && <span>{figures.join(' · ')}</span>}
        {assetId && <Elapsed node={node} isRunning={status.isRunning} />}
      </span>
      {count > 2 && (
        <span className="steps">
          <IconButton
            icon={ChevronLeft}
            label="上一张"
            disabled={!onStep}
            onClick={() => onStep?.(-1)}
          />
          <IconButton
            icon={ChevronRight}
            label="下一张"
            disabled={!onStep}
            onClick={() => onStep?.(1)}
          />
        </span>
      )}
    </figcaption>
  )
}
