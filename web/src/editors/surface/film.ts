import { type Mask, tint } from '../../pixels/mask'
import type { Layer } from './task'

/** Of the film, and the width of its edge on the screen. */
const opacity = 0.42
const edge = 1.5
const sides = [
  [1, 0],
  [0, 1],
  [-1, 0],
  [0, -1],
]

/** Shows a selection over its picture, as a film with an edge that is as wide at every zoom. */
export interface Film {
  draw(layer: Layer, mask: Mask): void
  /** Lets go of its pixels. */
  free(): void
}

export function createFilm(): Film {
  /** The selection as large as its mask, as it is seen, and the line around it. */
  const [whole, seen, line] = Array.from({ length: 3 }, () => document.createElement('canvas'))
  let drawn: Mask | undefined

  /** Setting a size empties a canvas. */
  const empty = (canvas: HTMLCanvasElement, { width, height }: HTMLCanvasElement | Mask) => {
    canvas.width = width
    canvas.height = height
    const context = canvas.getContext('2d')
    if (!context) throw new Error('无法创建编辑画布')
    return context
  }

  return {
    draw({ context, hair }, mask) {
      if (mask !== drawn) {
        const pixels = new ImageData(tint(mask, [0, 0, 0]), mask.width, mask.height)
        empty(whole, mask).putImageData(pixels, 0, 0)
        drawn = mask
      }
      const transform = context.getTransform()
      const film = empty(seen, context.canvas)
      film.setTransform(transform)
      film.drawImage(whole, 0, 0)
      film.resetTransform()
      film.globalCompositeOperation = 'source-in'
      film.fillStyle = getComputedStyle(context.canvas).getPropertyValue('--desktop-primary')
      film.fillRect(0, 0, seen.width, seen.height)

      // The film moved around itself, without the film.
      const outline = empty(line, context.canvas)
      const reach = edge * hair * transform.a
      for (const [x, y] of sides) outline.drawImage(seen, x * reach, y * reach)
      outline.globalCompositeOperation = 'destination-out'
      outline.drawImage(seen, 0, 0)

      context.save()
      context.resetTransform()
      context.drawImage(line, 0, 0)
      context.globalAlpha = opacity
      context.drawImage(seen, 0, 0)
      context.restore()
    },
    free() {
      for (const canvas of [whole, seen, line]) canvas.width = 0
      drawn = undefined
    },
  }
}
