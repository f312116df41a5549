import { useEffect, useRef, useState } from 'react'
import { type LibraryQuery, type ListAnswer, listLibraryItems } from '../api/library'
import { messageOf } from '../api/request'
import { reuseEqual } from '../model/reuse'

const searchRest = 180
const interval = 3000

export interface Listing {
  /** The last answer, to whatever query. */
  latest?: ListAnswer
  /** False until the present query has its first answer. */
  isCurrent: boolean
  error: string
  /** Grows when the library answers again: what could not be loaded meanwhile is worth another try. */
  recoveries: number
  refresh(): void
}

interface Read {
  answer?: ListAnswer
  /** What it answers, and what failed last. */
  answered?: string
  failed?: string
  error: string
  recoveries: number
}

/** Reads a page of the library again and again while `isWanted`. */
export function useListing(request: typeof fetch, query: LibraryQuery, isWanted: boolean): Listing {
  const [refreshes, setRefreshes] = useState(0)
  const [read, setRead] = useState<Read>({ error: '', recoveries: 0 })
  const key = JSON.stringify([query, refreshes])
  const asked = useRef(query)
  asked.current = query

  useEffect(() => {
    if (!isWanted) return
    const { current } = asked
    const ended = new AbortController()
    let timer = setTimeout(readPage, current.q ? searchRest : 0)
    // What says the same stays the same: its covers are not loaded again.
    const take = (change: Partial<Read>) => {
      if (ended.signal.aborted) return
      setRead(last => {
        const recoveries = last.recoveries + (last.error && !change.error ? 1 : 0)
        return reuseEqual(last, { ...last, ...change, recoveries })
      })
    }
    async function readPage() {
      try {
        const answer = await listLibraryItems(request, current, ended.signal)
        take({ answer, answered: key, error: '' })
      } catch (failure) {
        take({ failed: key, error: messageOf(failure, '共享资源库暂时不可用') })
      }
      if (!ended.signal.aborted) timer = setTimeout(readPage, interval)
    }
    return () => {
      ended.abort()
      clearTimeout(timer)
    }
  }, [request, key, isWanted])

  return {
    latest: read.answer,
    isCurrent: read.answered === key,
    error: read.failed === key ? read.error : '',
    recoveries: read.recoveries,
    refresh: () => setRefreshes(count => count + 1),
  }
}
