import { useCallback, useEffect, useRef, useState } from 'react'
import { type HistoryEntry, historyPageSize, listHistory } from '../../api/history'
import { messageOf } from '../../api/request'
import type { Id } from '../../model/types'
import { mergeEntries } from './entries'

interface History {
  entries: HistoryEntry[]
  isLoading: boolean
  error: string
  hasMore: boolean
  /** Reads from the beginning again. */
  refresh: () => void
  loadMore: () => void
  /** Shows an entry as it is by now. */
  replace: (entry: HistoryEntry) => void
  /** Takes one out of the list that was deleted. */
  remove: (id: Id) => void
}

export function useHistory(request: typeof fetch): History {
  const [entries, setEntries] = useState<HistoryEntry[]>([])
  const [isLoading, setLoading] = useState(true)
  const [error, setError] = useState('')
  const [hasMore, setMore] = useState(false)
  const offset = useRef(0)
  const running = useRef<AbortController>(undefined)

  const load = useCallback(
    async (from: number) => {
      running.current?.abort()
      const control = new AbortController()
      running.current = control
      setLoading(true)
      setError('')
      try {
        const page = await listHistory(request, from, control.signal)
        if (control.signal.aborted) return
        offset.current = from + page.length
        setEntries(known => mergeEntries(from ? known : [], page))
        setMore(page.length === historyPageSize)
      } catch (failure) {
        if (control.signal.aborted) return
        setError(messageOf(failure, '历史记录读取失败'))
      }
      setLoading(false)
    },
    [request],
  )
  useEffect(() => {
    load(0)
    return () => running.current?.abort()
  }, [load])

  return {
    ...{ entries, isLoading, error, hasMore },
    refresh: () => load(0),
    loadMore: () => load(offset.current),
    replace: entry => setEntries(known => mergeEntries(known, [entry])),
    remove(id) {
      // All that follow have moved up.
      offset.current -= 1
      setEntries(known => known.filter(entry => entry.id !== id))
    },
  }
}
