import { Check, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { messageOf } from '../../api/request'
import { sameBox } from '../../model/geometry/box'
import { centredFrame } from '../../model/geometry/crop'
import type { Box } from '../../model/types'
import { drawPng, loadImage } from '../../runs/draw'
import { Button, IconButton } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { isComposing } from '../../ui/keys'
import { CropFrame } from './CropFrame'
import './inline-crop.css'
import { RatioTools } from './RatioTools'
import { original, ratioOf, shapeOf } from './ratios'

interface Props {
  /** Of the picture itself, not of a thumbnail. */
  url: string
  /** The frame that it has by now, if any. */
  before?: Box
  /** Of the canvas below, so that lines and buttons keep their size. */
  scale: number
  onClose: () => void
  /** Without a file the frame is the whole picture. Rejects with what went wrong; the crop stays open then. */
  onSave: (frame: Box, file?: File) => Promise<void>
}

async function cutOut(image: HTMLImageElement, { x, y, width, height }: Box): Promise<File> {
  const png = await drawPng(
    { width, height },
    context => context.drawImage(image, x, y, width, height, 0, 0, width, height),
    '无法裁剪图像',
  )
  return new File([png], 'crop.png', { type: 'image/png' })
}

/** Crops a picture where it lies: over it, in the positioned element around. */
export function InlineCrop({ url, before, scale, onClose, onSave }: Props) {
  const root = useRef<HTMLDivElement>(null)
  const [image, setImage] = useState<HTMLImageElement>()
  /** As it was drawn; missing while it is the largest of its shape. */
  const [drawn, setDrawn] = useState(before)
  const [shape, setShape] = useState(before ? shapeOf(before) : { id: original, isTurned: false })
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const picture = image && { width: image.naturalWidth, height: image.naturalHeight }
  const ratio = picture && ratioOf(shape.id, shape.isTurned, picture)
  const frame = drawn ?? (picture && centredFrame(picture, ratio))

  useEffect(() => {
    root.current?.focus()
    let isOpen = true
    loadImage(url, '无法载入图像').then(
      loaded => isOpen && setImage(loaded),
      reason => isOpen && setError(messageOf(reason, '无法载入图像')),
    )
    return () => {
      isOpen = false
    }
  }, [url])

  const reshape = (next: typeof shape) => {
    setShape(next)
    setDrawn(undefined)
    // The next Enter confirms, where the control that was used would take it.
    root.current?.focus()
  }
  const confirm = async () => {
    if (!image || !frame || isBusy) return
    const isWhole = frame.width === image.naturalWidth && frame.height === image.naturalHeight
    if (before ? sameBox(frame, before) : isWhole) return onClose()
    setBusy(true)
    setError('')
    try {
      await onSave(frame, isWhole ? undefined : await cutOut(image, frame))
      onClose()
    } catch (failure) {
      setError(messageOf(failure, '裁剪失败'))
      setBusy(false)
    }
  }

  return (
    <div
      ref={root}
      className="inline-crop is-scaled"
      style={{ '--inverse-scale': 1 / scale } as React.CSSProperties}
      role="group"
      aria-label="原位裁剪图像"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes Enter and Escape
      tabIndex={0}
      data-control=""
      onDoubleClick={event => event.stopPropagation()}
      onKeyDown={event => {
        event.stopPropagation()
        if (isComposing(event) || event.defaultPrevented) return
        const isOnButton = (event.target as Element).closest('button') !== null
        if (event.key === 'Escape' && !isBusy) onClose()
        else if (event.key === 'Enter' && !isOnButton) confirm()
      }}
    >
      {picture && frame && (
        <CropFrame picture={picture} frame={frame} ratio={ratio} onChange={setDrawn} />
      )}
      <div className="bar">
        <RatioTools
          label="裁剪比例"
          resetLabel="重置裁剪框"
          shape={shape}
          ratio={ratio}
          onFit={reshape}
        />
        <hr />
        <IconButton icon={X} label="取消裁剪 (Esc)" disabled={isBusy} onClick={onClose} />
        <Button
          kind="seal"
          icon={Check}
          title="确认裁剪 (Enter)"
          disabled={!picture}
          busy={isBusy}
          onClick={confirm}
        >
          {isBusy ? '保存中…' : '确认裁剪'}
        </Button>
        <ErrorLine>{error}</ErrorLine>
      </div>
    </div>
  )
}
