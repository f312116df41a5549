/**
 * Takes a freshly read value in place of an earlier one, but keeps every part of the earlier one that says
 * the same. Views compare by reference, so only what really changed is drawn again. Gives `previous` itself
 * when nothing changed. A missing key and an undefined one are the same, as in JSON.
 */
export function reuseEqual<T>(previous: unknown, next: T): T {
  if (Object.is(previous, next)) return next
  if (Array.isArray(previous) && Array.isArray(next)) return reuseInArray(previous, next) as T
  if (isRecord(previous) && isRecord(next)) return reuseInRecord(previous, next) as T
  return next
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function keysOf(record: Record<string, unknown>): string[] {
  return Object.keys(record).filter(key => record[key] !== undefined)
}

const idOf = (value: unknown) => (isRecord(value) ? value.id : undefined)

function reuseInArray(previous: unknown[], next: unknown[]): unknown[] {
  // Parts with an id are found again wherever they stand now.
  const byId = new Map(previous.map(value => [idOf(value), value]))
  const reused = next.map((value, index) => {
    const id = idOf(value)
    return reuseEqual(id === undefined ? previous[index] : byId.get(id), value)
  })
  const same =
    previous.length === next.length && reused.every((value, index) => value === previous[index])
  return same ? previous : reused
}

function reuseInRecord(
  previous: Record<string, unknown>,
  next: Record<string, unknown>,
): Record<string, unknown> {
  const reused: Record<string, unknown> = {}
  for (const key of Object.keys(next)) reused[key] = reuseEqual(previous[key], next[key])
  const keys = keysOf(next)
  const same =
    keysOf(previous).length === keys.length && keys.every(key => reused[key] === previous[key])
  return same ? previous : reused
}
