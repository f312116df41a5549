import * as v from 'valibot'
import { areUnique, finite, list, text, whole } from '../document/schema-values'

/** What stored edits of a picture consist of, in pixels of the picture. */

export const name = v.pipe(v.string(), v.minLength(1))
export const pixel = v.pipe(finite, v.minValue(0))
const point = v.object({ x: pixel, y: pixel })
export const percent = v.pipe(finite, v.minValue(0), v.maxValue(25))

export const box = v.object({ x: pixel, y: pixel, width: pixel, height: pixel })

export const selection = v.object({
  tool: v.picklist(['rectangle', 'brush']),
  rect: v.nullable(box),
  strokes: list(
    v.pipe(
      v.object({
        width: v.pipe(finite, v.gtValue(0)),
        shape: v.optional(v.picklist(['rectangle', 'ellipse', 'lasso'])),
        operation: v.optional(v.picklist(['add', 'subtract'])),
        points: list(point, 3000, 1),
      }),
      v.check(({ shape, points }) => points.length >= (shape === 'lasso' ? 3 : shape ? 2 : 1)),
    ),
    2000,
  ),
})

export const annotations = v.pipe(
  list(v.object({ id: name, index: whole(1), x: whole(0), y: whole(0), note: text(1000) }), 40),
  v.check(marks => areUnique(marks.map(mark => mark.id))),
  v.check(marks => areUnique(marks.map(mark => mark.index))),
)
