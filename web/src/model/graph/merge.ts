import { reuseEqual } from '../reuse'

/*
 * Makes a change once more on what has changed otherwise meanwhile. All functions take the same three: what there is `now`,
 * and the same `before` and `after` the change. Where something else has changed since, that is the newer word and stays.
 */

export const isEqual = (a: unknown, b: unknown) => reuseEqual(a, b) === a

/** Parts of a list are told apart by their id; texts, such as the ids of pictures, by themselves. */
const keyOf = (part: unknown): unknown =>
  typeof part === 'object' && part !== null ? (part as { id?: unknown }).id : part

const isList = (value: unknown): value is unknown[] | undefined =>
  value === undefined || (Array.isArray(value) && value.every(part => keyOf(part) !== undefined))

function mergeValue(now: unknown, before: unknown, after: unknown): unknown {
  if (isEqual(now, before)) return after
  return isList(now) && isList(before) && isList(after) ? mergeList(now, before, after) : now
}

export function mergeFields<T extends object>(now: T, before: T, after: T): T {
  const changes: Partial<T> = {}
  for (const key of Object.keys({ ...before, ...after }) as (keyof T)[]) {
    if (isEqual(before[key], after[key])) continue
    changes[key] = mergeValue(now[key], before[key], after[key]) as T[keyof T]
  }
  return { ...now, ...changes }
}

function mergePart<T>(now: T, before: T, after: T): T {
  const isObject = typeof now === 'object' && now !== null
  return isObject ? (mergeFields(now, before as object, after as object) as T) : now
}

interface ListRules<T> {
  merge?(now: T, before: T, after: T): T
  /** Whether a part stays although the change takes it away. */
  stays?(now: T): boolean
}

export function mergeList<T>(
  now: readonly T[] = [],
  before: readonly T[] = [],
  after: readonly T[] = [],
  { merge = mergePart, stays = () => false }: ListRules<T> = {},
): T[] {
  const byKey = (list: readonly T[]) => new Map(list.map(part => [keyOf(part), part]))
  const [present, old, wanted] = [now, before, after].map(byKey)
  const merged = (part: T): T[] => {
    const key = keyOf(part)
    const [current, was] = [present.get(key), old.get(key)]
    const isChanged = was === undefined || !isEqual(was, part)
    // What is gone, although the change only altered it, is needed to alter it back.
    if (current === undefined) return isChanged ? [part] : []
    return [was !== undefined && isChanged ? merge(current, was, part) : current]
  }
  const result = after.flatMap(merged)
  // Everything else keeps its place behind what it lies behind now.
  let last: unknown
  for (const part of now) {
    const key = keyOf(part)
    if (!wanted.has(key)) {
      if (old.has(key) && !stays(part)) continue
      result.splice(result.findIndex(item => keyOf(item) === last) + 1, 0, part)
    }
    last = key
  }
  return result
}
