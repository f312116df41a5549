import { useCallback, useRef, useState } from 'react'
import { messageOf } from '../api/request'

export interface Actions {
  /** The names of what is running. */
  busy: ReadonlySet<string>
  error: string
  done: string
  /**
   * Runs an action and shows the text that it answers, if it does, or its error. Answers whether it succeeded;
   * false also when it may not start now.
   */
  run(name: string, action: () => Promise<unknown>, fallback?: string): Promise<boolean>
  fail(message: string): void
  clear(): void
  /** For closing what the error was about; the message of a success stays. */
  clearError(): void
}

/** What a panel is doing and how it ended. Alone, one action at a time; else one of each name. */
export function useActions({ alone = true } = {}): Actions {
  const running = useRef(new Set<string>())
  const [busy, setBusy] = useState<ReadonlySet<string>>(running.current)
  const [{ error, done }, setEnd] = useState({ error: '', done: '' })

  const run: Actions['run'] = useCallback(
    async (name, action, fallback = '操作失败，请重试') => {
      const { current } = running
      if (alone ? current.size > 0 : current.has(name)) return false
      const end = () => {
        current.delete(name)
        setBusy(new Set(current))
      }
      current.add(name)
      setBusy(new Set(current))
      setEnd({ error: '', done: '' })
      try {
        const message = await action()
        setEnd({ error: '', done: typeof message === 'string' ? message : '' })
        return true
      } catch (failure) {
        setEnd({ error: messageOf(failure, fallback), done: '' })
        return false
      } finally {
        end()
      }
    },
    [alone],
  )
  const fail = useCallback((message: string) => setEnd({ error: message, done: '' }), [])
  const clear = useCallback(() => setEnd({ error: '', done: '' }), [])
  const clearError = useCallback(() => setEnd(last => ({ ...last, error: '' })), [])
  return { busy, error, done, run, fail, clear, clearError }
}
