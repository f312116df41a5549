import { expect, test } from 'vitest'
import { brieflyUpdatedAt, updatedAt } from './updated-at'

test('the time of a change is as short as it stays clear', () => {
  const now = new Date(2026, 11, 31, 13, 0)
  const shown = (...date: [number, number, number, number, number]) =>
    updatedAt(new Date(...date).toISOString(), now)
  expect(shown(2026, 11, 31, 9, 8)).toBe('今天 09:08')
  expect(shown(2026, 11, 30, 0, 5)).toBe('12月30日 00:05')
  expect(shown(2025, 0, 2, 23, 56)).toBe('2025年1月2日 23:56')
  expect(updatedAt('', now)).toBe('')
  const brief = (date: Date) => brieflyUpdatedAt(date.toISOString(), now)
  expect(brief(new Date(2025, 0, 2, 23, 56))).toBe('2025年1月2日')
  expect(brief(new Date(2026, 0, 2, 23, 56))).toBe('1月2日 23:56')
})
