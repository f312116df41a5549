import { formatYuan } from '../../model/price'

const grouped = new Intl.NumberFormat('zh-CN')
const compact = new Intl.NumberFormat('zh-CN', { notation: 'compact', maximumFractionDigits: 1 })

export const formatCount = (count: number) => grouped.format(count)

/** For the lines of a chart: 150000 is "15万". */
export const formatCompact = (count: number) => compact.format(count)

export const formatPoints = (points: number) => `${grouped.format(points)} 点`

export const formatCents = (cents: number) => formatYuan(cents / 100, 2)

/** Counts of a day belong to the calendar of this zone, wherever the user is. */
export const statsZone = 'Asia/Shanghai'

/** "12/31 14:32", in the user's own zone unless one is named. Empty for what is no time. */
export function formatMoment(time: string | number, timeZone?: string): string {
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return ''
  const day = date.toLocaleDateString('zh-CN', { timeZone, month: 'numeric', day: 'numeric' })
  const clock = { timeZone, hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
  return `${day} ${date.toLocaleTimeString('zh-CN', clock)}`
}

/** "2026-01-05" as "01/05". */
export const formatDay = (date: string) => date.slice(5).replace('-', '/')
