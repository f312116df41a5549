import { Check, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { messageOf } from '../../api/request'
import { type Size, sameBox } from '../../model/geometry/box'
import { centredFrame } from '../../model/geometry/crop'
import type { Box, Id } from '../../model/types'
import { Button, IconButton } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { isComposing } from '../../ui/keys'
import { usePicture } from '../use-picture'
import { CropFrame } from './CropFrame'
import './inline-crop.css'
import { RatioTools } from './RatioTools'
import { original, ratioOf, shapeOf } from './ratios'

interface Props {
  assetId: Id
  /** The frame that it has by now, if any. */
  before?: Box
  /** Of the canvas below, so that lines and buttons keep their size. */
  scale: number
  onClose: () => void
  /** Rejects with what went wrong; the crop stays open then. */
  onSave: (frame: Box, picture: Size) => Promise<void>
}

/** Crops a picture where it lies: over it, in the positioned element around. */
export function InlineCrop({ assetId, before, scale, onClose, onSave }: Props) {
  const root = useRef<HTMLDivElement>(null)
  const { size: picture, hasFailed } = usePicture(assetId)
  /** As it was drawn; missing while it is the largest of its shape. */
  const [drawn, setDrawn] = useState(before)
  const [shape, setShape] = useState(before ? shapeOf(before) : { id: original, isTurned: false })
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const ratio = picture && ratioOf(shape.id, shape.isTurned, picture)
  const frame = drawn ?? (picture && centredFrame(picture, ratio))

  useEffect(() => root.current?.focus(), [])

  const reshape = (next: typeof shape) => {
    setShape(next)
    setDrawn(undefined)
    // The next Enter confirms, where the control that was used would take it.
    root.current?.focus()
  }
  const confirm = async () => {
    if (!picture || !frame || isBusy) return
    if (sameBox(frame, before ?? { x: 0, y: 0, ...picture })) return onClose()
    setBusy(true)
    setError('')
    try {
      await onSave(frame, picture)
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
      data-keys="own"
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
        <ErrorLine>{hasFailed ? '无法载入图像' : error}</ErrorLine>
      </div>
    </div>
  )
}
