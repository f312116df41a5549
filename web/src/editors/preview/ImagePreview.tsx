import { ChevronLeft, ChevronRight, X } from 'lucide-react'
import { type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { turnOf } from '../../host/wheel'
import { fitted, magnify, shiftInside } from '../../model/geometry/magnify'
import type { Point, View } from '../../model/types'
import { Button, IconButton } from '../../ui/Button'
import { CachedImage } from '../../ui/CachedImage'
import { useModalLayer } from '../../ui/modal-layer'
import { contained, Portal } from '../../ui/Portal'
import { Wipe } from '../../ui/Wipe'
import './image-preview.css'

interface Shown {
  url: string
  /** A smaller one, there at once. */
  thumbnail: string
}

interface Props {
  picture: Shown
  /** Lies over the other one, parted by a line. */
  compared?: Shown
  /** For one of several. */
  place?: { index: number; count: number; step: (by: 1 | -1) => void }
  onClose: () => void
}

/** A picture as large as the window, and larger. */
export function ImagePreview({ picture, compared, place, onClose }: Props) {
  const dialog = useRef<HTMLDivElement>(null)
  const onModalKey = useModalLayer(dialog, true, onClose)
  const frame = useRef<HTMLDivElement>(null)
  const { view, fit, reset, drag } = useMagnifier(frame, picture.url)

  const step = (by: 1 | -1) => {
    reset()
    place?.step(by)
  }
  const onKeyDown = (event: React.KeyboardEvent) => {
    const by = ({ ArrowLeft: -1, ArrowRight: 1 } as const)[event.key]
    const isPlain = !(event.ctrlKey || event.metaKey || event.altKey || event.shiftKey)
    if (place && by && isPlain) {
      event.preventDefault()
      step(by)
    }
    onModalKey(event)
  }
  const image = ({ url, thumbnail }: Shown) => (
    <CachedImage src={url} placeholder={thumbnail} alt="" draggable={false} />
  )
  return (
    <Portal>
      <div
        ref={dialog}
        className="image-preview"
        role="dialog"
        aria-modal="true"
        aria-label="图像预览"
        tabIndex={-1}
        {...contained}
        onKeyDown={onKeyDown}
      >
        <div ref={frame} data-magnified={view.scale > 1 || undefined} {...drag}>
          <div
            style={{
              transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})`,
            }}
          >
            {compared ? (
              <Wipe first={image(picture)} second={image(compared)} isMovable={view.scale > 1} />
            ) : (
              image(picture)
            )}
          </div>
        </div>
        <div className="bar">
          {place && (
            <>
              <IconButton icon={ChevronLeft} label="上一张（←）" onClick={() => step(-1)} />
              <span className="num">
                {place.index + 1} / {place.count}
              </span>
              <IconButton icon={ChevronRight} label="下一张（→）" onClick={() => step(1)} />
              <hr />
            </>
          )}
          <Button className="num" aria-label="恢复适应窗口" title="恢复适应窗口" onClick={reset}>
            {fit ? `${Math.round(view.scale * fit * 100)}%` : '—'}
          </Button>
          <IconButton icon={X} label="关闭预览" onClick={onClose} />
        </div>
      </div>
    </Portal>
  )
}

/** How large a picture is shown that is fitted into its place: 1 is its own size. */
const fitOf = (image: HTMLImageElement) =>
  Math.min(image.clientWidth / image.naturalWidth, image.clientHeight / image.naturalHeight)

/** Magnifies the picture in a frame by wheel and moves it by dragging. */
function useMagnifier(frame: RefObject<HTMLDivElement | null>, url: string) {
  const [view, setView] = useState<View>(fitted)
  /** In pixels of the screen for one of the picture; nothing while only its thumbnail is there. */
  const [fit, setFit] = useState<number>()
  const dragged = useRef<Point | null>(null)

  const sizes = () => {
    const room = frame.current
    const image = room?.querySelector('img')
    if (!room || !image?.naturalWidth) return undefined
    const { clientWidth: width, clientHeight: height } = room
    const { naturalWidth, naturalHeight } = image
    const fit = fitOf(image)
    return {
      room: { width, height },
      picture: { width: naturalWidth * fit, height: naturalHeight * fit },
    }
  }
  const measure = useRef(sizes)
  measure.current = sizes

  useLayoutEffect(() => {
    const room = frame.current
    if (!room) return
    const turn = (event: WheelEvent) => {
      event.preventDefault()
      const { left, top, width, height } = room.getBoundingClientRect()
      const point = {
        x: event.clientX - left - width / 2,
        y: event.clientY - top - height / 2,
      }
      const size = measure.current()
      if (size) setView(before => magnify(before, point, turnOf(event), size.picture, size.room))
    }
    room.addEventListener('wheel', turn, { passive: false })
    return () => room.removeEventListener('wheel', turn)
  }, [frame])

  useLayoutEffect(() => {
    const room = frame.current
    if (!room) return
    const note = () => {
      const image = room.querySelector('img')
      const isWhole = image?.naturalWidth && image.getAttribute('src') === url
      setFit(isWhole ? fitOf(image) * devicePixelRatio : undefined)
    }
    const observer = new ResizeObserver(note)
    observer.observe(room)
    room.addEventListener('load', note, true)
    return () => {
      observer.disconnect()
      room.removeEventListener('load', note, true)
    }
  }, [frame, url])

  const release = () => {
    dragged.current = null
  }
  return {
    view,
    fit,
    reset: () => setView(fitted),
    drag: {
      onPointerDown(event: React.PointerEvent) {
        const isOnLine = event.target instanceof HTMLInputElement
        if (event.button !== 0 || view.scale === 1 || isOnLine) return
        event.currentTarget.setPointerCapture(event.pointerId)
        dragged.current = { x: event.clientX, y: event.clientY }
      },
      onPointerMove({ clientX, clientY }: React.PointerEvent) {
        const before = dragged.current
        const size = measure.current()
        if (!before || !size) return
        dragged.current = { x: clientX, y: clientY }
        const [x, y] = [clientX - before.x, clientY - before.y]
        setView(now => shiftInside({ ...now, x: now.x + x, y: now.y + y }, size.picture, size.room))
      },
      onPointerUp: release,
      onPointerCancel: release,
    },
  }
}
