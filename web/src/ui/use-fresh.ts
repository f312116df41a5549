import { useEffect, useReducer, useRef } from 'react'

const settleTime = 700

/**
 * True for a moment after `state` has changed. Buttons that take each other's place hold still that long: the second
 * half of a double click, or a click just as a result arrives, was meant for what stood there before. So was a press that
 * began by then, however long it lasts.
 */
export function useIsFresh(state: string | boolean): boolean {
  const change = useRef({ state, until: 0 })
  if (change.current.state !== state) {
    change.current = { state, until: performance.now() + settleTime }
  }
  const [, renderAgain] = useReducer((count: number) => count + 1, 0)
  const { until } = change.current
  useEffect(() => {
    if (until === 0) return
    const { current } = change
    let timer: ReturnType<typeof setTimeout>
    const end = () => {
      if (document.querySelector(':active')) {
        timer = setTimeout(end, 50)
        return
      }
      // The timer decides: it counts whole milliseconds and may come just before that time.
      current.until = 0
      renderAgain()
    }
    timer = setTimeout(end, until - performance.now())
    return () => clearTimeout(timer)
  }, [until])
  return until !== 0
}
