import type { Id } from '../model/types'
import type { CanvasSession, RunProgress } from '../store/session'

/** Why a signal is aborted when the user has pressed stop, and not only left the canvas. */
export const stoppedByUser = new DOMException('stopped by the user', 'AbortError')

/** One piece of work that this window waits for. */
export interface Waiting {
  /** Aborted when the user stops waiting, by whoever began the work, and when the canvas is left. */
  signal: AbortSignal
  /** False once it was stopped. */
  isCurrent(): boolean
  /** For the cards that show it. */
  tell(progress: RunProgress): void
  /** Until this has ended the page asks before the canvas is left: nobody could take it up again. */
  keep: CanvasSession['countUnsaved']
  /** Lets go of the node before the work itself has returned. */
  release(): void
}

interface Options {
  /** Ends the waiting from outside. */
  signal?: AbortSignal
  /**
   * The answer comes to this window only, so that leaving the canvas would lose it: the page asks first. Work whose
   * request is stored in the canvas is taken up again and needs no question.
   */
  isOnlyHere?: boolean
  /** After the user has stopped waiting. */
  onStop?: () => void
}

/**
 * All work that this window waits for on one open canvas, one piece for each node. Whatever costs money or takes long
 * begins here: generations, speech, replies, uploads. Cards only show it, so it goes on when they are folded or out of
 * sight, and ends with the canvas. Nothing else writes `runs` of the session.
 */
export interface RunningWork {
  /**
   * Does the work and gives what it gives. Undefined, and nothing is begun, while the node has other work. `id` names
   * a node, or anything else that has work of its own.
   */
  start<T>(
    id: Id,
    work: (waiting: Waiting) => Promise<T>,
    options?: Options,
  ): Promise<T> | undefined
  isWaiting(id: Id): boolean
  stop(id: Id): void
  /** Ends all waiting without a word to the nodes. */
  dispose(): void
}

export function createRunningWork(session: CanvasSession): RunningWork {
  const running = new Map<Id, { abort(reason?: unknown): void; onStop?: () => void }>()

  return {
    start(id, work, { signal: outside, isOnlyHere = false, onStop } = {}) {
      if (running.has(id)) return undefined
      const controller = new AbortController()
      const isCurrent = () => running.get(id) === entry
      const release = () => {
        // The node may have begun other work since this was stopped.
        if (!isCurrent()) return
        running.delete(id)
        session.setRun(id, null)
      }
      const entry = {
        onStop,
        abort(reason?: unknown) {
          controller.abort(reason)
          release()
        },
      }
      const waiting: Waiting = {
        signal: outside ? AbortSignal.any([controller.signal, outside]) : controller.signal,
        isCurrent,
        tell(progress) {
          if (isCurrent()) session.setRun(id, progress)
        },
        keep: session.countUnsaved,
        release,
      }
      running.set(id, entry)
      waiting.tell({ phase: 'generating' })
      const working = work(waiting).finally(release)
      return isOnlyHere ? session.countUnsaved(working) : working
    },

    isWaiting: id => running.has(id),

    stop(id) {
      const entry = running.get(id)
      entry?.abort(stoppedByUser)
      entry?.onStop?.()
    },

    dispose() {
      for (const entry of [...running.values()]) entry.abort()
    },
  }
}
