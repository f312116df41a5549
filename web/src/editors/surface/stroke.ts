import type { Stroke } from '../../model/edits/selection'
import { boxBetween } from '../../model/geometry/box'
import type { Point } from '../../model/types'
import type { Drawing, Layer } from './task'

/** What a stroke is drawn with, and how densely its points lie. */
export interface StrokeTool extends Omit<Stroke, 'points'> {
  /** Between two points. */
  spacing?: number
  maxPoints?: number
  /** Gets each straight piece of a brush stroke at once, so that nobody has to draw all of it at its end. */
  onPiece?: (from: Point, to: Point) => void
}

/**
 * Draws a stroke under the pointer. A brush draws only what was added since the last move, so a long stroke costs no
 * more than a short one. `finish` gets every stroke, also one that selects nothing.
 */
export function drawStroke(
  layer: Layer,
  start: Point,
  { spacing = 0, maxPoints = Number.POSITIVE_INFINITY, onPiece, ...tool }: StrokeTool,
  finish: (stroke: Stroke) => void,
): Drawing {
  const stroke: Stroke = { ...tool, points: [start] }
  const { points, shape, width } = stroke
  const { context } = layer
  const colour = stroke.operation === 'subtract' ? '--picture-ink' : '--desktop-primary'
  const style = getComputedStyle(context.canvas)
  context.strokeStyle = style.getPropertyValue(colour)
  // Where a running stroke crosses itself it is no darker.
  context.canvas.style.opacity = shape ? '' : '0.34'
  if (!shape) {
    context.lineWidth = width
    context.lineCap = 'round'
    context.lineJoin = 'round'
  }

  const drawBrush = (from: readonly Point[]) => {
    context.beginPath()
    context.moveTo(from[0].x, from[0].y)
    // A line to its own start is a dab.
    for (const [i, to] of (from.length > 1 ? from.slice(1) : from).entries()) {
      context.lineTo(to.x, to.y)
      onPiece?.(from[i], to)
    }
    context.stroke()
  }
  const light = style.getPropertyValue('--picture-light')
  const drawShape = () => {
    context.save()
    context.resetTransform()
    context.clearRect(0, 0, context.canvas.width, context.canvas.height)
    context.restore()
    const path = outline(stroke)
    context.lineWidth = 1.5 * layer.hair
    const dark = context.strokeStyle
    context.setLineDash([])
    context.strokeStyle = light
    context.stroke(path)
    context.setLineDash([5 * layer.hair, 3 * layer.hair])
    context.strokeStyle = dark
    context.stroke(path)
  }

  if (!shape) drawBrush(points)
  return {
    move(added) {
      const before = points.length
      for (const point of added) {
        if (shape === 'rectangle' || shape === 'ellipse') {
          points[1] = point
        } else if (points.length < maxPoints) {
          const { x, y } = points[points.length - 1]
          const distance = Math.hypot(point.x - x, point.y - y)
          if (distance > 0 && distance >= spacing) points.push(point)
        }
      }
      if (shape) drawShape()
      else if (points.length > before) drawBrush(points.slice(before - 1))
    },
    end: () => finish(stroke),
  }
}

function outline({ shape, points }: Stroke): Path2D {
  const path = new Path2D()
  const { x, y, width, height } = boxBetween(points[0], points[points.length - 1])
  if (shape === 'rectangle') path.rect(x, y, width, height)
  else if (shape === 'ellipse') {
    path.ellipse(x + width / 2, y + height / 2, width / 2, height / 2, 0, 0, 2 * Math.PI)
  } else for (const point of points) path.lineTo(point.x, point.y)
  return path
}
