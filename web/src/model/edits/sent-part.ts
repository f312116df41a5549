import type { Size } from '../geometry/box'
import { clamp } from '../limits'
import type { Box } from '../types'

/** Width by height. The models of all makers paint these. */
const shapes = [1, 3 / 2, 2 / 3]
/** Around the selection a model has to see what it shall go on with: this share of its longer side. */
const context = 1 / 4
/** A part that is hardly smaller than the picture is not worth losing what surrounds it. */
const largestShare = 0.6

/** How many pixels a model paints at a resolution, "2K". */
function paintedPixels(resolution: string): number {
  const side = 1024 * Number.parseFloat(resolution)
  return (side > 0 ? side : 1024) ** 2
}

/**
 * The part of a photo that goes out with what is selected in it, so that all that a model paints is spent there: blown up
 * from the whole picture it would be a blurred spot. Nothing when the whole picture goes out. `selected` is in parts of
 * the picture's sides.
 */
export function sentPart(picture: Size, selected: Box, resolution: string): Box | undefined {
  const [width, height] = [selected.width * picture.width, selected.height * picture.height]
  const margin = Math.max(width, height) * context
  const middle = {
    x: (selected.x + selected.width / 2) * picture.width,
    y: (selected.y + selected.height / 2) * picture.height,
  }
  const fewest = paintedPixels(resolution)
  const [size] = shapes
    .map(shape => {
      const needed = Math.max(height + 2 * margin, (width + 2 * margin) / shape)
      const side = Math.max(needed, Math.sqrt(fewest / shape))
      const fit = { width: Math.round(side * shape), height: Math.round(side) }
      return { ...fit, waste: needed * needed * shape }
    })
    .filter(fit => fit.width <= picture.width && fit.height <= picture.height)
    .toSorted((a, b) => a.waste - b.waste)
  const whole = picture.width * picture.height
  if (!size || size.width * size.height > whole * largestShare) return undefined
  return {
    x: Math.round(clamp(middle.x - size.width / 2, 0, picture.width - size.width)),
    y: Math.round(clamp(middle.y - size.height / 2, 0, picture.height - size.height)),
    width: size.width,
    height: size.height,
  }
}
