import { useRef } from 'react'
import { useStore } from 'zustand'
import { reuseEqual } from '../model/reuse'
import type { Dataflow } from '../model/types'
import type { CanvasSession, CanvasSessionState } from './session'

/** One slice of an open canvas; the component renders again only when that slice changes. */
export function useSession<T>(session: CanvasSession, slice: (state: CanvasSessionState) => T): T {
  return useStore(session.state, slice)
}

/**
 * Something worked out from the graph. It is worked out once for each graph, and the component renders again
 * only when the answer says something else.
 */
export function useGraph<T>(session: CanvasSession, read: (graph: Dataflow) => T): T {
  const last = useRef<T>(undefined)
  let seen: Dataflow | undefined
  return useSession(session, ({ graph }) => {
    if (seen !== graph) {
      seen = graph
      last.current = reuseEqual(last.current, read(graph))
    }
    return last.current as T
  })
}
