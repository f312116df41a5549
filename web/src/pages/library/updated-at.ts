const day = (date: Date) => date.toDateString()

// Making one takes longer than a hundred texts.
const clockText = new Intl.DateTimeFormat('zh-CN', {
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
})
const dayText = new Intl.DateTimeFormat('zh-CN', { month: 'short', day: 'numeric' })
const fullText = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: 'short',
  day: 'numeric',
})

/** When a canvas was changed last, as short as it stays clear. */
export function updatedAt(time: string, now = new Date()): string {
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return ''
  const clock = clockText.format(date)
  if (day(date) === day(now)) return `今天 ${clock}`
  const text = (date.getFullYear() === now.getFullYear() ? dayText : fullText).format(date)
  return `${text} ${clock}`
}

/** The same where there is little room: the day alone tells enough of another year. */
export function brieflyUpdatedAt(time: string, now?: Date): string {
  const text = updatedAt(time, now)
  return text.includes('年') ? text.split(' ')[0] : text
}
