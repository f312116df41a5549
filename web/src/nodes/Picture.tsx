import { useRef } from 'react'
import { useStore } from 'zustand'
import { useEditor } from '../canvas/editor'
import type { Size } from '../model/geometry/box'
import { isOnScreen, thumbnailWidth } from '../model/media/thumbnails'
import type { Box, Id } from '../model/types'
import { CachedImage } from '../ui/CachedImage'

interface Props {
  assetId: Id
  /** Where it is drawn, in graph units. */
  box: Box
  /** In pixels, as far as it is known. */
  source?: Size
  alt: string
  /** Called when it is drawn, or cannot be. */
  onDrawn?: () => void
}

/** Stands for the picture itself, above every width of a thumbnail. */
const original = Number.POSITIVE_INFINITY
/** Sharp enough until the size of the picture is known. */
const firstWidth = 512

export function useIsNear(box: Box): boolean {
  return useStore(useEditor().viewport.settled, ({ view, stage }) => isOnScreen(box, view, stage))
}

/**
 * A picture on a card. It loads when it comes near the stage, as large as the resting view needs it, and never
 * goes back to a smaller one.
 */
export function Picture({ assetId, box, source, alt, onDrawn }: Props) {
  const editor = useEditor()
  const wanted = useStore(editor.viewport.settled, ({ view, stage }) => {
    if (!isOnScreen(box, view, stage)) return 0
    if (!source) return firstWidth
    const shown = { ...box, sourceWidth: source.width, sourceHeight: source.height }
    return thumbnailWidth(shown, view.scale, window.devicePixelRatio) ?? original
  })
  const loaded = useRef({ assetId, width: 0, address: '', before: '' })
  const { current } = loaded
  if (current.assetId !== assetId || current.width < wanted) {
    const width = wanted === original ? undefined : wanted
    const address = wanted === 0 ? '' : editor.assetUrl(assetId, { width })
    loaded.current = { assetId, width: wanted, address, before: current.address }
  }
  const { address, before } = loaded.current
  if (!address) return null
  return (
    <CachedImage
      src={address}
      placeholder={before || undefined}
      alt={alt}
      draggable={false}
      onLoad={onDrawn}
      onError={onDrawn}
    />
  )
}
