import { type CSSProperties, useEffect, useState } from 'react'
import { mediaUrl } from '../host/media-url'
import type { Box } from '../model/types'
import './compare.css'

interface Side {
  src: string
  /** Loaded once instead when the first address fails. */
  fallback?: string
  label?: string
}

interface Props {
  before: Side
  after: Side
  /** Off while the pointer moves the picture instead. */
  followPointer?: boolean
  /** Where the earlier picture lies in the frame, in fractions of it; the whole frame by default. */
  beforeBox?: Box
  /** Of the frame, which takes its width from what is around it. */
  style?: CSSProperties
  /** Leaves out the line below, for frames that say more themselves. */
  bare?: boolean
  onPercent?: (percent: number) => void
}

/** Two pictures in one frame, parted by a line that follows the pointer. */
export function Compare({ before, after, ...rest }: Props) {
  return <Divided key={`${before.src} ${after.src}`} before={before} after={after} {...rest} />
}

function Divided({
  before,
  after,
  followPointer = true,
  beforeBox,
  style,
  bare,
  onPercent,
}: Props) {
  const [percent, setPercent] = useState(50)
  const move = (to: number) => {
    const inside = Math.min(100, Math.max(0, to))
    setPercent(inside)
    onPercent?.(Math.round(inside))
  }
  const beforeLabel = before.label ?? '参考图'
  const afterLabel = after.label ?? '生成图'

  const follow = (event: React.PointerEvent) => {
    const hovers = event.pointerType !== 'touch'
    if (!followPointer || !(hovers || event.buttons)) return
    const frame = event.currentTarget.getBoundingClientRect()
    move(((event.clientX - frame.left) / frame.width) * 100)
  }

  return (
    <figure className="compare">
      <div
        style={style}
        role="slider"
        tabIndex={0}
        aria-label={`${beforeLabel}与${afterLabel}划像对比区域`}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={Math.round(percent)}
        onPointerMove={follow}
        onPointerDown={follow}
        onKeyDown={event => {
          const step = { ArrowLeft: -5, ArrowRight: 5 }[event.key]
          if (!step) return
          event.preventDefault()
          event.stopPropagation()
          move(percent + step)
        }}
      >
        <div style={{ clipPath: `inset(0 0 0 ${percent}%)` }}>
          <Picture side={before} box={beforeBox} alt={beforeLabel} />
        </div>
        <div style={{ clipPath: `inset(0 ${100 - percent}% 0 0)` }}>
          <Picture side={after} alt={afterLabel} />
        </div>
        <i style={{ left: `${percent}%` }} />
        <span className="is-after">{afterLabel}</span>
        <span className="is-before">{beforeLabel}</span>
      </div>
      {!bare && (
        <figcaption>
          <span>
            {followPointer ? '移动鼠标即可查看差异' : '当前为拖拽平移模式（缩放 > 100%）'}
          </span>
          <span className="num">{Math.round(percent)}%</span>
        </figcaption>
      )}
    </figure>
  )
}

function Picture({ side, box, alt }: { side: Side; box?: Box; alt: string }) {
  const [failed, setFailed] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another picture gets its own chance
  useEffect(() => setFailed(false), [side.src])
  const percent = (part: number) => `${part * 100}%`
  return (
    <img
      src={mediaUrl(failed && side.fallback ? side.fallback : side.src)}
      alt={alt}
      draggable={false}
      onError={() => setFailed(true)}
      style={
        box && {
          left: percent(box.x),
          top: percent(box.y),
          width: percent(box.width),
          height: percent(box.height),
        }
      }
    />
  )
}
