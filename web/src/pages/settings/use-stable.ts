import { useRef, useState } from 'react'

// biome-ignore lint/suspicious/noExplicitAny: any function will do
type Functions = Record<string, (...values: any[]) => unknown>

/** The same object at every render, with functions that do what the latest ones would: for rows that are kept. */
export function useStable<T extends Functions>(functions: T): T {
  const latest = useRef(functions)
  latest.current = functions
  const [stable] = useState(() => {
    const names = Object.keys(functions)
    const forward = (name: string) =>
      ((...values) => latest.current[name](...values)) satisfies Functions[string]
    return Object.fromEntries(names.map(name => [name, forward(name)])) as T
  })
  return stable
}
