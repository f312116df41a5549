import largestPicture from '@image/largest_picture.json'
import longestPrompt from '@models/longest_prompt.json'
import type { Point } from './types'

/** Sizes and counts that the whole page keeps to. Larger stored canvases open; only adding is refused. */
export const CanvasLimits = {
  nodes: 300,
  links: 1000,
  notes: 200,
  groups: 250,

  /** Largest distance from the origin, in both directions. */
  coordinate: 1_000_000,
  /** Largest side of a card, and of a picture in pixels. */
  size: 100_000,
  minScale: 0.00001,
  maxScale: 256,

  nodeImages: 100,
  imageVersions: 100,
  titleLength: 120,
  /** Of a message, an answer and a card of text. */
  textLength: 100_000,
  /** The most that services take, and speak. */
  promptLength: longestPrompt,
  modelLabelLength: 200,
  /** Of what a card says when something has failed. */
  errorLength: 1000,
  noteFontSize: { default: 14, min: 8, max: 256 },
  fontFamilyLength: 200,
} as const

/** Of a picture. None on a canvas has more, as the server stores none. */
export const maxPixels = largestPicture

export function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value))
}

/** The nearest place on the canvas. */
export function clampPlace({ x, y }: Point): Point {
  const limit = CanvasLimits.coordinate
  return { x: clamp(x, -limit, limit), y: clamp(y, -limit, limit) }
}
