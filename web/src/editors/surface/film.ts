import { type Mask, tint } from '../../pixels/mask'
import type { Layer } from './task'

/** Of the film, and the width of its edge on the screen. */
const opacity = 0.42
const edge = 1.5
/** Of what is not selected. */
const shade = 0.36
/** Of the part that fades, whose pixels let some of the picture through themselves. */
const softness = 0.7
const sides = [
  [1, 0],
  [0, 1],
  [-1, 0],
  [0, -1],
]

/** Shows a selection over its picture, with an edge that is as wide at every zoom. */
export interface Film {
  /** The selection lies under a film. */
  draw(layer: Layer, mask: Mask): void
  /** The selection is clear and all else in the shade. `soft` shows where it fades. */
  shade(layer: Layer, mask: Mask, soft?: ImageBitmap): void
  /** Lets go of its pixels. */
  free(): void
}

export function createFilm(): Film {
  /** The selection as large as its mask, as it is seen, the line around it, and what lies beside it. */
  const [whole, seen, line, rest] = Array.from({ length: 4 }, () =>
    document.createElement('canvas'),
  )
  let drawn: Mask | undefined

  /** Setting a size empties a canvas. */
  const empty = (canvas: HTMLCanvasElement, { width, height }: HTMLCanvasElement | Mask) => {
    canvas.width = width
    canvas.height = height
    const context = canvas.getContext('2d')
    if (!context) throw new Error('无法创建编辑画布')
    return context
  }

  /** Puts a shape on a canvas as it lies on the layer, in one colour. */
  function stencil(
    canvas: HTMLCanvasElement,
    { context }: Layer,
    shape: CanvasImageSource,
    { width, height }: Mask,
    colour: string,
  ): void {
    const cut = empty(canvas, context.canvas)
    cut.setTransform(context.getTransform())
    cut.drawImage(shape, 0, 0, width, height)
    cut.resetTransform()
    cut.globalCompositeOperation = 'source-in'
    cut.fillStyle = getComputedStyle(context.canvas).getPropertyValue(colour)
    cut.fillRect(0, 0, canvas.width, canvas.height)
  }

  /** Prepares the selection and its line for this layer. */
  function prepare(layer: Layer, mask: Mask): void {
    if (mask !== drawn) {
      const pixels = new ImageData(tint(mask, [0, 0, 0]), mask.width, mask.height)
      empty(whole, mask).putImageData(pixels, 0, 0)
      drawn = mask
    }
    stencil(seen, layer, whole, mask, '--desktop-primary')

    // The film moved around itself, without the film.
    const { context, hair } = layer
    const outline = empty(line, context.canvas)
    const reach = edge * hair * context.getTransform().a
    for (const [x, y] of sides) outline.drawImage(seen, x * reach, y * reach)
    outline.globalCompositeOperation = 'destination-out'
    outline.drawImage(seen, 0, 0)
  }

  function lay({ context }: Layer, canvas: HTMLCanvasElement, alpha = 1): void {
    context.save()
    context.resetTransform()
    context.globalAlpha = alpha
    context.drawImage(canvas, 0, 0)
    context.restore()
  }

  return {
    draw(layer, mask) {
      prepare(layer, mask)
      lay(layer, line)
      lay(layer, seen, opacity)
    },
    shade(layer, mask, soft) {
      prepare(layer, mask)
      const { canvas } = layer.context
      const shadow = empty(rest, canvas)
      shadow.fillStyle = getComputedStyle(canvas).getPropertyValue('--picture-ink')
      shadow.fillRect(0, 0, canvas.width, canvas.height)
      shadow.globalCompositeOperation = 'destination-out'
      shadow.drawImage(seen, 0, 0)
      lay(layer, rest, shade)
      if (soft) {
        stencil(rest, layer, soft, mask, '--desktop-primary')
        lay(layer, rest, softness)
      }
      lay(layer, line)
    },
    free() {
      for (const canvas of [whole, seen, line, rest]) canvas.width = 0
      drawn = undefined
    },
  }
}
