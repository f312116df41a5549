import type { Box, View } from '../types'

/** The widths in which the server makes thumbnails. */
export const thumbnailWidths = [128, 256, 512, 1024, 2048] as const

interface ShownImage {
  width: number
  height: number
  sourceWidth: number
  sourceHeight: number
}

/** The smallest thumbnail that is sharp enough; nothing when the picture itself is no larger. */
export function thumbnailWidth(
  { width, height, sourceWidth, sourceHeight }: ShownImage,
  scale: number,
  pixelRatio: number,
  mode: 'fill' | 'contain' = 'fill',
): number | undefined {
  const largest = Math.max(sourceWidth, sourceHeight)
  const shown =
    mode === 'contain'
      ? Math.max(width, height)
      : Math.max(width / sourceWidth, height / sourceHeight) * largest
  const wanted = thumbnailWidths.find(candidate => candidate >= shown * scale * pixelRatio)
  return wanted && wanted < largest ? wanted : undefined
}

const nearby = 160

/** Whether an item stands within reach of the stage, so that its picture is worth loading. */
export function isOnScreen(
  item: Box & { visible?: boolean },
  view: View,
  stage: { width: number; height: number },
  always = false,
): boolean {
  if (item.visible === false) return false
  if (always) return true
  if (stage.width <= 0 || stage.height <= 0) return false
  const left = item.x * view.scale + view.x
  const top = item.y * view.scale + view.y
  return (
    left + item.width * view.scale >= -nearby &&
    top + item.height * view.scale >= -nearby &&
    left <= stage.width + nearby &&
    top <= stage.height + nearby
  )
}
