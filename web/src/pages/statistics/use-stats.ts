import { useEffect, useState } from 'react'
import { messageOf, RequestError } from '../../api/request'
import { readStats, type StatsViews } from '../../api/statistics'

type View = keyof StatsViews

/** `view` says what the numbers are about. */
export type Stats = { [Each in View]: { view: Each; stats: StatsViews[Each] } }[View]

export interface Answer {
  view: View
  days: number
  read?: Stats
  error?: string
  /** Of the hosted account, which few have. */
  isSignedOut?: boolean
}

/** The numbers of a view and period, read once; nothing until they are there. */
export function useStats(request: typeof fetch, view: View, days: number): Answer | undefined {
  const [answer, setAnswer] = useState<Answer>()
  useEffect(() => {
    const control = new AbortController()
    const show = (result: Partial<Answer>) => {
      if (!control.signal.aborted) setAnswer({ view, days, ...result })
    }
    readStats(request, view, days, control.signal).then(
      stats => show({ read: { view, stats } as Stats }),
      error =>
        show({
          error: messageOf(error, '暂时无法读取调用统计'),
          isSignedOut: error instanceof RequestError && error.status === 401,
        }),
    )
    return () => control.abort()
  }, [request, view, days])
  return answer?.view === view && answer.days === days ? answer : undefined
}
