import { useEffect, useRef } from 'react'
import { useEditor } from '../../canvas/editor'
import { scaleStyle } from '../../canvas/viewport'
import {
  type ExpandLayout,
  isExpanded,
  movePicture,
  resizeExpansion,
  targetSize,
} from '../../model/edits/expand-layout'
import type { Size } from '../../model/geometry/box'
import { type CropHandle, cropHandles } from '../../model/geometry/crop'
import { defaultFeather } from '../../model/nodes/local-edit'
import type { Point } from '../../model/types'
import { featherWidth } from '../../pixels/outpaint-frame'
import { isComposing } from '../../ui/keys'
import { handleStyle } from '../frame'
import './expand-frame.css'

const names = ['左上', '上', '右上', '右', '右下', '下', '左下', '左']
const [step, largeStep] = [8, 32]
const arrows: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}

interface Props {
  url: string
  picture: Size
  /** Graph units for a pixel of the picture. */
  scale: number
  layout: ExpandLayout
  disabled: boolean
  /** While a side is held; without a layout it was let go. */
  onDrag: (layout?: ExpandLayout) => void
  onChange: (layout: ExpandLayout) => void
}

interface Drag extends Point {
  layout: ExpandLayout
  handle?: CropHandle
}

/** The new frame around a picture, in the positioned element around it, whose corner is that of the node. */
export function ExpandFrame(props: Props) {
  const { url, picture, scale, layout, disabled, onDrag, onChange } = props
  const { viewport } = useEditor()
  const frame = useRef<HTMLDivElement>(null)
  const drag = useRef<Drag | null>(null)
  const { left, top } = layout.margins
  const target = targetSize(picture, layout.margins)

  useEffect(() => frame.current?.focus({ preventScroll: true }), [])
  // A button that goes while the order proceeds takes the focus along, and Escape would reach nobody.
  useEffect(() => {
    if (document.activeElement === document.body) frame.current?.focus({ preventScroll: true })
  })

  const press = (event: React.PointerEvent) => {
    if (event.button !== 0 || disabled) return
    const at = (event.target as HTMLElement).dataset.handle
    const handle = at === undefined ? undefined : cropHandles[Number(at)]
    const isOnPicture = (event.target as Element).closest('.expand-source') !== null
    if (!handle && !(isOnPicture && isExpanded(layout))) return
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { x: event.clientX, y: event.clientY, layout, handle }
    // The canvas must not change its size below the pointer.
    if (viewport.stage) viewport.stage.dataset.gesture = 'resize'
  }
  const moved = ({ clientX, clientY }: React.PointerEvent): ExpandLayout | undefined => {
    if (!drag.current) return undefined
    const { x, y, layout: start, handle } = drag.current
    const pixel = viewport.shown.scale * scale
    const by = { x: (clientX - x) / pixel, y: (clientY - y) / pixel }
    return handle ? resizeExpansion(start, handle, by, picture) : movePicture(start, by)
  }
  const end = (changed?: ExpandLayout) => {
    if (!drag.current) return
    drag.current = null
    delete viewport.stage?.dataset.gesture
    onDrag()
    if (changed) onChange(changed)
  }
  const pressKey = (event: React.KeyboardEvent) => {
    if (isComposing(event)) return
    if (event.key === 'Escape' && drag.current) {
      event.stopPropagation()
      end()
    }
    const at = (event.target as HTMLElement).dataset.handle
    const arrow = arrows[event.key]
    if (at === undefined || !arrow || disabled || drag.current) return
    event.preventDefault()
    event.stopPropagation()
    const length = event.shiftKey ? largeStep : step
    const by = { x: arrow.x * length, y: arrow.y * length }
    onChange(resizeExpansion(layout, cropHandles[Number(at)], by, picture))
  }

  return (
    <div
      ref={frame}
      className="expand-frame is-scaled"
      role="group"
      aria-label="原位 AI 扩图"
      tabIndex={-1}
      data-control=""
      data-keys="own"
      style={{
        left: (layout.x - left) * scale,
        top: (layout.y - top) * scale,
        width: target.width * scale,
        height: target.height * scale,
        ...scaleStyle(viewport, true),
      }}
      onPointerDown={press}
      onPointerMove={event => {
        const changed = moved(event)
        if (changed) onDrag(changed)
      }}
      onPointerUp={event => end(moved(event))}
      onPointerCancel={() => end()}
      onDoubleClick={event => event.stopPropagation()}
      onKeyDown={pressKey}
    >
      <div
        className="expand-source"
        style={{
          left: left * scale,
          top: top * scale,
          width: picture.width * scale,
          height: picture.height * scale,
          cursor: isExpanded(layout) && !disabled ? 'move' : undefined,
        }}
      >
        <img src={url} alt="原图" draggable={false} />
        <Seam {...props} />
        <output className="frame-label num">
          原图 {picture.width} × {picture.height}
        </output>
      </div>
      {!disabled &&
        cropHandles.map((handle, i) => (
          <button
            key={names[i]}
            type="button"
            className="frame-handle"
            aria-label={names[i]}
            data-handle={i}
            style={handleStyle(handle)}
          />
        ))}
    </div>
  )
}

/** Where the picture begins to blend into what is added. */
function Seam({ picture, layout }: Props) {
  const { left, right, top, bottom } = layout.margins
  const feather = featherWidth(picture, defaultFeather)
  const inset = (margin: number) => (margin > 0 ? feather : 0)
  const [x1, x2] = [inset(left), picture.width - inset(right)]
  const [y1, y2] = [inset(top), picture.height - inset(bottom)]
  const lines = [
    left > 0 && `M${x1} ${y1}V${y2}`,
    right > 0 && `M${x2} ${y1}V${y2}`,
    top > 0 && `M${x1} ${y1}H${x2}`,
    bottom > 0 && `M${x1} ${y2}H${x2}`,
  ]
  return (
    <svg viewBox={`0 0 ${picture.width} ${picture.height}`} aria-hidden="true">
      <path d={lines.filter(Boolean).join('')} />
    </svg>
  )
}
