interface Entry<T> {
  value: Promise<T>
  /** 0 until it is there. */
  size: number
}

/**
 * Loads every key once. When all that is held gets larger than `budget`, what was not asked for the longest goes;
 * whoever still uses it keeps it alive.
 */
export function createBudgetCache<T>(
  load: (key: string) => Promise<T>,
  sizeOf: (value: T) => number,
  budget: number,
): (key: string) => Promise<T> {
  /** The last one was asked for last. */
  const entries = new Map<string, Entry<T>>()

  function makeRoom(): void {
    let total = 0
    for (const { size } of entries.values()) total += size
    for (const [key, { size }] of entries) {
      if (total <= budget) return
      if (size === 0) continue
      entries.delete(key)
      total -= size
    }
  }

  async function loadEntry(key: string): Promise<T> {
    try {
      const value = await load(key)
      const entry = entries.get(key)
      if (entry) entry.size = sizeOf(value)
      makeRoom()
      return value
    } catch (error) {
      entries.delete(key)
      throw error
    }
  }

  return key => {
    const entry = entries.get(key) ?? { value: loadEntry(key), size: 0 }
    entries.delete(key)
    entries.set(key, entry)
    return entry.value
  }
}
