import type { StatsViews } from '../../api/statistics'
import { addresses } from '../../host/addresses'

export const periods = [7, 14, 30]

/** What the address of the page says. */
export interface Place {
  view: keyof StatsViews
  days: number
  /** Of the list of all calls; 0 is the overview. */
  page: number
}

export function readPlace(query: URLSearchParams): Place {
  const view = query.get('view')
  const days = Number(query.get('days'))
  const page = query.get('page') ?? ''
  return {
    view: view === 'tokens' || view === 'billing' ? view : 'images',
    days: periods.includes(days) ? days : 7,
    page: /^\d{1,9}$/.test(page) ? Number(page) : 0,
  }
}

export const callsId = 'stats-calls'

export function addressOf({ view, days, page }: Place): string {
  const list = page ? `&page=${page}` : ''
  return `${addresses.statistics}?view=${view}&days=${days}${list}`
}

export const callsAddress = (place: Place) => `${addressOf(place)}#${callsId}`
