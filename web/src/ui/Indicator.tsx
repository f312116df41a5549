import { useLayoutEffect, useRef } from 'react'
import './indicator.css'

/**
 * The mark of the current entry in a row or list; it moves when another one becomes current. Stands beside the
 * entries in a positioned element.
 */
export function Indicator({ current }: { current: string | null }) {
  const mark = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the entries mark themselves as current
  useLayoutEffect(() => {
    const entry = mark.current?.parentElement?.querySelector<HTMLElement>(
      ':scope > :is([aria-current="page"], [aria-pressed="true"], [aria-selected="true"])',
    )
    if (!mark.current) return
    if (!entry) {
      mark.current.hidden = true
      return
    }
    mark.current.style.translate = `${entry.offsetLeft}px ${entry.offsetTop}px`
    mark.current.style.width = `${entry.offsetWidth}px`
    mark.current.style.height = `${entry.offsetHeight}px`
    // Shown only now: on a new page it stands in its place, and does not move there.
    mark.current.hidden = false
  }, [current])
  return <i ref={mark} className="indicator" hidden />
}
