import { useState } from 'react'
import { useEditor } from '../../canvas/editor'
import { ImagePreview } from '../../editors/preview/ImagePreview'
import type { Id } from '../../model/types'

interface Props {
  pictures: readonly Id[]
  index: number
  /** Told which one of several is looked at. */
  onShow?: (index: number) => void
  onClose: () => void
}

/** The pictures of a card over the whole window: two side by side in one place, more one after the other. */
export function PicturePreview({ pictures, index, onShow, onClose }: Props) {
  const { assetUrl } = useEditor()
  const [at, setAt] = useState(index)
  const addresses = (assetId: Id) => ({
    url: assetUrl(assetId),
    thumbnail: assetUrl(assetId, { width: 512 }),
  })
  const count = pictures.length
  if (count === 2) {
    const [picture, compared] = pictures.map(addresses)
    return <ImagePreview picture={picture} compared={compared} onClose={onClose} />
  }
  const step = (by: 1 | -1) => {
    const next = (at + by + count) % count
    setAt(next)
    onShow?.(next)
  }
  return (
    <ImagePreview
      picture={addresses(pictures[at] ?? pictures[0])}
      place={count > 1 ? { index: at, count, step } : undefined}
      onClose={onClose}
    />
  )
}
