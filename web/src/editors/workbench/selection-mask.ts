import { useEffect, useState } from 'react'
import { type ImageSelection, type Stroke, scaleStroke } from '../../model/edits/selection'
import type { Size } from '../../model/geometry/box'
import { drawStroke } from '../../pixels/draw-stroke'
import { emptyMask, type Mask } from '../../pixels/mask'
import { workOnPicture } from '../../runs/picture-work'

/**
 * Keeps what strokes select as a mask of this size, `scale` times that of the picture. A new stroke is drawn on what
 * was there; only a step back draws all of them again.
 */
export function createStrokeMask(size: Size, scale: number): (strokes: readonly Stroke[]) => Mask {
  let before: readonly Stroke[] = []
  let mask = emptyMask(size)
  return strokes => {
    if (strokes === before) return mask
    const isLonger = before.every((stroke, i) => stroke === strokes[i])
    mask = isLonger ? { ...mask, data: mask.data.slice() } : emptyMask(size)
    for (const stroke of strokes.slice(isLonger ? before.length : 0)) {
      drawStroke(mask, scaleStroke(stroke, scale))
    }
    before = strokes
    return mask
  }
}

const restTime = 120

/** Shows where a selection fades, as soon as it has rested. */
export function useSoftEdge(
  selection: ImageSelection,
  { width, height }: Size,
  scale: number,
  featherPercent: number,
): ImageBitmap | undefined {
  const [found, setFound] = useState<{ strokes: unknown; percent: number; edge: ImageBitmap }>()
  const { strokes } = selection
  useEffect(() => {
    if (featherPercent === 0 || strokes.length === 0) return
    const gone = new AbortController()
    const timer = setTimeout(async () => {
      const scaled = { ...selection, strokes: strokes.map(stroke => scaleStroke(stroke, scale)) }
      const input = [{ width, height }, scaled, featherPercent] as const
      // Without it the selection is shown all the same.
      const edge = await workOnPicture('previewFeather', [...input], gone.signal).catch(() => null)
      if (gone.signal.aborted) edge?.close()
      else if (edge) setFound({ strokes, percent: featherPercent, edge })
    }, restTime)
    return () => {
      clearTimeout(timer)
      gone.abort()
    }
  }, [selection, strokes, width, height, scale, featherPercent])
  useEffect(() => () => found?.edge.close(), [found])
  const isCurrent = found?.strokes === strokes && found.percent === featherPercent
  return isCurrent ? found.edge : undefined
}
