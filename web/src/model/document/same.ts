import { reuseEqual } from '../reuse'
import type { CanvasDocument } from '../types'
import { convertCanvasToDataflow } from './convert'

/** Two windows that bring in the same result have waited differently long for it. */
const times = new Set(['generationElapsedMs'])

/** A value without what is empty, which is the same as missing; undefined when nothing is left. */
function bare(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value ?? undefined
  if (Array.isArray(value)) return value.length > 0 ? value.map(bare) : undefined
  const entries = Object.entries(value)
    .map(([key, inner]) => [key, times.has(key) ? undefined : bare(inner)])
    .filter(([, inner]) => inner !== undefined)
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

/** What lies on a canvas, wherever one looks at it. */
function contentOf(canvas: CanvasDocument): unknown {
  const {
    view,
    selectedId,
    background = 'dots',
    ...content
  } = convertCanvasToDataflow(canvas).state
  return bare({ ...content, background })
}

/** Whether the same things lie on two copies of a canvas. Its name and place in the library do not count. */
export function haveSameContent(a: CanvasDocument, b: CanvasDocument): boolean {
  const content = contentOf(a)
  return reuseEqual(content, contentOf(b)) === content
}
