import type { Box, Point } from '../types'

/** One movement of a drawing tool, in pixels of the picture. */
export interface Stroke {
  /** Of the brush; shapes are filled. */
  width: number
  /** A brush stroke without one. Rectangles and ellipses lie between the first and the last point. */
  shape?: 'rectangle' | 'ellipse' | 'lasso'
  /** Adds when absent. */
  operation?: 'add' | 'subtract'
  points: Point[]
}

/** The part of a picture that an edit may change. */
export interface ImageSelection {
  tool: 'rectangle' | 'brush'
  /** Counts for the tool `rectangle`, the strokes for all else. */
  rect: Box | null
  strokes: Stroke[]
}

/** A numbered place on a picture with what is asked for it. */
export interface EditAnnotation extends Point {
  id: string
  /** From 1. */
  index: number
  note: string
}

/** Whether a finished stroke selects anything; a press without a movement still dabs the brush. */
export function isStrokeKept({ shape, points }: Stroke): boolean {
  const [first, last] = [points[0], points.at(-1)]
  if (!first || !last) return false
  if (!shape) return true
  return shape === 'lasso' ? points.length >= 3 : first.x !== last.x && first.y !== last.y
}
