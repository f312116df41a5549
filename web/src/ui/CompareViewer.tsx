import { X } from 'lucide-react'
import { useEffect, useId, useRef, useState, useSyncExternalStore } from 'react'
import { mediaUrl } from '../host/media-url'
import type { Size } from '../model/geometry/box'
import { Button, IconButton } from './Button'
import { Compare } from './Compare'
import './compare-viewer.css'
import { alignedBox, type ComparedImage, type SourcePlacement, sizeOf } from './compared'
import { useModalLayer } from './modal-layer'
import { contained, Portal } from './Portal'

interface Props {
  source: ComparedImage
  result: ComparedImage & { operation?: string; placement?: SourcePlacement }
  onClose: () => void
}

const margin = 48

/** A picture and what was made of it, over the whole window. */
export function CompareViewer({ source, result, onClose }: Props) {
  const panel = useRef<HTMLDivElement>(null)
  const onKeyDown = useModalLayer(panel, true, onClose)
  const textId = useId()
  const [fullSize, setFullSize] = useState(false)
  const [percent, setPercent] = useState(50)
  const room = useWindowSize()
  const sourceSize = sizeOf(source, useNaturalSize(source.src))
  const resultSize = sizeOf(result, useNaturalSize(result.src))

  const aligned = alignedBox(source, sourceSize, resultSize, result.placement)
  const fit = Math.min(
    1,
    (room.width - margin) / resultSize.width,
    (room.height - margin) / resultSize.height,
  )
  const scale = fullSize ? 1 : Math.max(0.001, fit)
  const sameSize = sourceSize.width === resultSize.width && sourceSize.height === resultSize.height
  const sourceLabel = source.label ?? '原图'
  const resultLabel = result.label ?? (result.operation || '生成结果')
  const sizes = `${sourceLabel} ${sourceSize.width} × ${sourceSize.height}；${resultLabel} ${resultSize.width} × ${resultSize.height}；当前 ${percent}%`
  const note = sameSize
    ? '两张图片在同一画框内对比。'
    : aligned
      ? '原图已按保存的位置对齐到扩图结果。'
      : '图片尺寸不同，按各自比例完整显示；缺少确切位置，当前未作位置配准。'

  return (
    <Portal>
      <div
        ref={panel}
        className="compare-viewer"
        role="dialog"
        aria-modal="true"
        aria-label="划像对比"
        aria-describedby={textId}
        tabIndex={-1}
        {...contained}
        onKeyDown={onKeyDown}
        onClick={event => {
          event.stopPropagation()
          if (!(event.target as Element).closest('figure, aside')) onClose()
        }}
      >
        <div>
          <Compare
            before={{ src: source.src, label: sourceLabel }}
            after={{ src: result.src, label: resultLabel }}
            beforeBox={aligned ?? undefined}
            style={{ width: resultSize.width * scale, height: resultSize.height * scale }}
            bare
            onPercent={setPercent}
          />
        </div>
        <aside className="bar">
          <Button
            aria-label={fullSize ? '适应窗口' : '100% 像素'}
            onClick={() => setFullSize(!fullSize)}
          >
            {fullSize ? '适应' : '100%'}
          </Button>
          <IconButton icon={X} label="关闭划像对比" title="关闭（Esc）" onClick={onClose} />
        </aside>
        <aside id={textId} className="bar">
          <p>{sizes}</p>
          <p>{note}</p>
          <p className="muted">
            移动鼠标或手指调整对比线，左右方向键微调；100% 时滚动查看细节。按 Escape
            或点击图片外关闭。
          </p>
        </aside>
      </div>
    </Portal>
  )
}

function useNaturalSize(src: string): Size | undefined {
  const [size, setSize] = useState<Size>()
  useEffect(() => {
    const image = new Image()
    image.onload = () => setSize({ width: image.naturalWidth, height: image.naturalHeight })
    image.src = mediaUrl(src)
    return () => {
      image.onload = null
    }
  }, [src])
  return size
}

function useWindowSize(): Size {
  const size = useSyncExternalStore(
    listener => {
      window.addEventListener('resize', listener)
      return () => window.removeEventListener('resize', listener)
    },
    () => `${window.innerWidth} ${window.innerHeight}`,
  )
  const [width, height] = size.split(' ').map(Number)
  return { width, height }
}
