/** What one of the four steps of a chart stands for, so that the largest value fits: a round whole number. */
export function chartStep(largest: number): number {
  const least = Math.max(1, largest / 4)
  const magnitude = 10 ** Math.floor(Math.log10(least))
  const round = [1, 2, 2.5, 5, 10].map(factor => factor * magnitude)
  return round.find(step => step >= least && Number.isInteger(step)) ?? 10 * magnitude
}

/** Whether a day gets its label: the more there are, the fewer, and always the last one. */
export function isLabelled(day: number, days: number): boolean {
  const every = days > 14 ? 5 : days > 7 ? 2 : 1
  return day % every === 0 || day === days - 1
}
