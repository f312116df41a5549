import { useEffect, useReducer, useRef } from 'react'

const settleTime = 700
/** By the mouse, or by a key. WebKit goes on taking a button for pressed that was left while the key was down. */
const underPress = 'html:active, :focus:active'

/**
 * True for a moment after `state` has changed. Buttons that take each other's place hold still that long: the second
 * half of a double click, or a click just as a result arrives, was meant for what stood there before. So was a press that
 * began by then, however long it lasts.
 */
export function useIsFresh(state: string | boolean): boolean {
  const change = useRef({ state, isFresh: false })
  if (change.current.state !== state) change.current = { state, isFresh: true }
  const { current } = change
  const [, renderAgain] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (!current.isFresh) return
    let timer: ReturnType<typeof setTimeout>
    const end = () => {
      if (document.querySelector(underPress)) {
        timer = setTimeout(end, 50)
        return
      }
      current.isFresh = false
      renderAgain()
    }
    timer = setTimeout(end, settleTime)
    return () => clearTimeout(timer)
  }, [current])
  return current.isFresh
}
