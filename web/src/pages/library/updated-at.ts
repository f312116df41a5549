const day = (date: Date) => date.toDateString()

/** When a canvas was changed last, as short as it stays clear. */
export function updatedAt(time: string, now = new Date()): string {
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return ''
  const clock = date.toLocaleTimeString('zh-CN', {
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  })
  if (day(date) === day(now)) return `今天 ${clock}`
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  const text = date.toLocaleDateString('zh-CN', { year, month: 'short', day: 'numeric' })
  return `${text} ${clock}`
}

/** The same where there is little room: the day alone tells enough of another year. */
export function brieflyUpdatedAt(time: string, now?: Date): string {
  const text = updatedAt(time, now)
  return text.includes('年') ? text.split(' ')[0] : text
}
