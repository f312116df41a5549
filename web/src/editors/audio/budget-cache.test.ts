import { expect, test } from 'vitest'
import { createBudgetCache } from './budget-cache'

test('sounds are loaded once, and the one not heard the longest makes room', async () => {
  const loaded: string[] = []
  const load = async (key: string) => {
    loaded.push(key)
    if (key === 'bad') throw new Error('读不了')
    return key
  }
  const get = createBudgetCache(load, key => Number(key.at(-1)), 5)
  await Promise.all([get('a2'), get('a2'), get('b2')])
  await get('a2')
  await get('c2')
  expect(loaded).toEqual(['a2', 'b2', 'c2'])
  await get('a2')
  await get('b2')
  expect(loaded).toEqual(['a2', 'b2', 'c2', 'b2'])

  await expect(get('bad')).rejects.toThrow('读不了')
  await expect(get('bad')).rejects.toThrow('读不了')
  expect(loaded.filter(key => key === 'bad')).toHaveLength(2)
})
