import { expect, test } from 'vitest'
import { node } from '../model/sample-graph'
import type { NodeStatus } from '../model/types'
import { feedbackOf } from './feedback'

test('cards show when they are new, done or failed, and nothing else', () => {
  const at = (id: string, status: NodeStatus) => node(id, 'ai-chat', { status })
  const before = [at('a', 'running'), at('b', 'running'), at('c', 'ready'), at('d', 'ready')]
  const after = [at('a', 'ready'), at('b', 'error'), at('c', 'ready'), at('d', 'stale')]
  expect(feedbackOf(before, [...after, at('new', 'ready')])).toEqual([
    { id: 'a', kind: 'success' },
    { id: 'b', kind: 'error' },
    { id: 'new', kind: 'enter' },
  ])
  const many = Array.from({ length: 20 }, (_, index) => at(`${index}`, 'idle'))
  expect(feedbackOf([], many)).toHaveLength(12)
})
