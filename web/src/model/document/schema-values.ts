import * as v from 'valibot'
import { CanvasLimits } from '../limits'
import { characterCount } from '../text'

/** The kinds of values that stored canvases are made of. */
export const id = v.pipe(v.string(), v.uuid())

export const number = (min: number, max: number) =>
  v.pipe(v.number(), v.finite(), v.minValue(min), v.maxValue(max))

export const whole = (min: number, max: number = Number.MAX_SAFE_INTEGER) =>
  v.pipe(v.number(), v.integer(), v.minValue(min), v.maxValue(max))

export const positive = (max: number) => v.pipe(v.number(), v.gtValue(0), v.maxValue(max))

export const finite = v.pipe(v.number(), v.finite())
export const coordinate = number(-CanvasLimits.coordinate, CanvasLimits.coordinate)
export const size = positive(CanvasLimits.size)
export const imageSize = whole(1, CanvasLimits.size)

export const text = (max: number, min = 0) =>
  v.pipe(
    v.string(),
    v.check(value => characterCount(value) >= min && characterCount(value) <= max),
  )

/** Length without the blanks around it, at least 1. */
export const title = (max: number) =>
  v.pipe(
    v.string(),
    v.check(value => value.trim() !== '' && characterCount(value.trim()) <= max),
  )

export const list = <T extends v.GenericSchema>(item: T, max: number, min = 0) =>
  v.pipe(v.array(item), v.minLength(min), v.maxLength(max))

export const areUnique = (values: readonly unknown[]): boolean =>
  new Set(values).size === values.length

export const message = {
  id,
  role: v.picklist(['user', 'assistant']),
  content: text(CanvasLimits.textLength),
}
