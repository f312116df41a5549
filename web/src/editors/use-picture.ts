import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useEditor } from '../canvas/editor'
import type { Size } from '../model/geometry/box'
import type { Id } from '../model/types'
import { measurePicture } from '../runs/draw'

/** The size of a picture of the canvas, as soon as it is known. It is measured only where that `isWanted`. */
export function usePicture(
  assetId: Id | undefined,
  isWanted = true,
): { size?: Size; hasFailed: boolean } {
  const { measures, assetUrl } = useEditor()
  const size = useStore(measures.state, ({ pictures }) => pictures.get(assetId ?? ''))
  const [failed, setFailed] = useState<Id>()
  const mustAsk = isWanted && !size
  useEffect(() => {
    if (!assetId || !mustAsk) return
    measurePicture(assetUrl(assetId)).then((found?: Size) => {
      if (found) measures.setPicture(assetId, found)
      else setFailed(assetId)
    })
  }, [measures, assetUrl, assetId, mustAsk])
  return { size, hasFailed: failed !== undefined && failed === assetId }
}
