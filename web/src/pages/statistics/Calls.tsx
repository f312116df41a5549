import { ChevronRight, CircleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { router } from '../../host/router'
import { ButtonLink } from '../../ui/Button'
import { Icon } from '../../ui/Icon'
import { Pager } from '../figures/Pager'
import { Section } from '../figures/Section'
import { callsAddress, callsId, type Place } from './place'

interface Props<Call> {
  place: Place
  calls: Call[]
  /** The titles of the overview and of the whole list. */
  recent: { title: string; note: string }
  all: { title: string; pages: string }
  /** Another place to look back, beside the overview. */
  beside?: ReactNode
  empty: string
  head: ReactNode
  row: (call: Call) => ReactNode
  /** About what the figures above leave out. */
  warning?: string | false
}

const recentCalls = 3
const callsOfAPage = 25

/** The newest calls, or all of them by pages. */
export function Calls<Call>(props: Props<Call>) {
  const { place, calls, recent, all, beside, empty, head, row, warning } = props
  const pages = Math.max(1, Math.ceil(calls.length / callsOfAPage))
  const page = Math.min(place.page, pages)
  const start = (page - 1) * callsOfAPage
  const shown = page ? calls.slice(start, start + callsOfAPage) : calls.slice(0, recentCalls)
  const open = (target: number) => router.push(callsAddress({ ...place, page: target }))
  const more = calls.length > recentCalls && (
    <ButtonLink className="calls-more" href={callsAddress({ ...place, page: 1 })}>
      查看全部
      <Icon of={ChevronRight} />
    </ButtonLink>
  )
  return (
    <Section
      id={callsId}
      className={page ? 'calls is-all' : 'calls'}
      title={page ? all.title : recent.title}
      note={page ? `共 ${calls.length} 条本机记录` : calls.length > 0 && recent.note}
      end={
        page ? (
          <>
            <Pager
              label={all.pages}
              page={page}
              pages={pages}
              hasNext={page < pages}
              onPage={open}
            />
            <hr />
            <ButtonLink href={callsAddress({ ...place, page: 0 })}>返回概览</ButtonLink>
          </>
        ) : (
          <>
            {beside}
            {more}
          </>
        )
      }
    >
      {calls.length === 0 ? (
        <p className="say-none">{empty}</p>
      ) : (
        <table className="ledger">
          {head}
          <tbody>{shown.map(row)}</tbody>
        </table>
      )}
      {warning && (
        <p className="unreadable num">
          <Icon of={CircleAlert} />
          {warning}
        </p>
      )}
    </Section>
  )
}
