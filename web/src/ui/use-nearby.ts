import { type RefObject, useEffect, useState } from 'react'

const watched = new WeakMap<Element, () => void>()
let observer: IntersectionObserver | undefined

// Apart from `watch`: it lives as long as the page, and would keep the first element with the whole list around it.
const makeObserver = () =>
  new IntersectionObserver(
    entries => {
      for (const { target, isIntersecting } of entries) if (isIntersecting) watched.get(target)?.()
    },
    { rootMargin: '400px' },
  )

function watch(element: Element, appeared: () => void): () => void {
  observer ??= makeObserver()
  watched.set(element, appeared)
  observer.observe(element)
  return () => observer?.unobserve(element)
}

/** True from the moment on at which the element first comes near the window. */
export function useNearby(ref: RefObject<Element | null>): boolean {
  const [isNearby, setNearby] = useState(false)
  useEffect(() => {
    if (!isNearby && ref.current) return watch(ref.current, () => setNearby(true))
  }, [ref, isNearby])
  return isNearby
}
