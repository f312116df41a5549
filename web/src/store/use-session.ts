import { useStore } from 'zustand'
import type { CanvasSession, CanvasSessionState } from './session'

/** One slice of an open canvas; the component renders again only when that slice changes. */
export function useSession<T>(session: CanvasSession, slice: (state: CanvasSessionState) => T): T {
  return useStore(session.state, slice)
}
