import { useCallback, useEffect, useRef, useState } from 'react'
import { type HistoryEntry, listHistory } from '../../api/history'
import { messageOf } from '../../api/request'
import type { Id } from '../../model/types'
import { mergeEntries, readOn } from './entries'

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
  const shown = useRef(entries)
  /** An answer that was on its way may still tell of them. */
  const deleted = useRef(new Set<Id>())
  const running = useRef<AbortController>(undefined)

  const show = useCallback((list: HistoryEntry[]) => {
    shown.current = list.filter(({ id }) => !deleted.current.has(id))
    setEntries(shown.current)
  }, [])

  const load = useCallback(
    async (isAnew: boolean) => {
      running.current?.abort()
      const control = new AbortController()
      const { signal } = control
      running.current = control
      setLoading(true)
      setError('')
      try {
        const known = new Set(isAnew ? [] : shown.current.map(({ id }) => id))
        const read = (offset: number, limit: number) => listHistory(request, offset, signal, limit)
        const part = await readOn(read, known)
        if (signal.aborted) return
        show(mergeEntries(isAnew ? [] : shown.current, part.entries))
        setMore(part.hasMore)
      } catch (failure) {
        if (signal.aborted) return
        setError(messageOf(failure, '历史记录读取失败'))
      }
      setLoading(false)
    },
    [request, show],
  )
  useEffect(() => {
    load(true)
    return () => running.current?.abort()
  }, [load])

  return {
    ...{ entries, isLoading, error, hasMore },
    refresh: () => load(true),
    loadMore: () => load(false),
    replace: entry => show(mergeEntries(shown.current, [entry])),
    remove(id) {
      deleted.current.add(id)
      show(shown.current)
    },
  }
}
