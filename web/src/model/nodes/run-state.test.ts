import { expect, test } from 'vitest'
import { graphOf, node, nodeOf } from '../sample-graph'
import type { DataflowNode } from '../types'
import { keepRunState } from './run-state'

const undo = (earlier: Partial<DataflowNode>, now: Partial<DataflowNode>) =>
  nodeOf(
    keepRunState(
      graphOf([node('n', 'ai-image-openai', earlier)]),
      graphOf([node('n', 'ai-image-openai', now)]),
    ),
    'n',
  )

test('undo takes back the edit and keeps the paid request', () => {
  const now = { prompt: '新', status: 'running' as const, data: { requestId: 'r', quantity: 2 } }
  expect(undo({ prompt: '旧', status: 'idle', data: { quantity: 1 } }, now)).toMatchObject({
    prompt: '旧',
    status: 'running',
    data: { requestId: 'r', quantity: 1 },
  })
})

test('undo of a delivery does not start waiting again', () => {
  const earlier = { status: 'running' as const, data: { requestId: 'r' } }
  const now = { status: 'ready' as const, assetIds: ['x'], data: { requestId: null } }
  expect(undo(earlier, now)).toMatchObject({ status: 'idle', data: { requestId: null } })
  expect(undo(earlier, now).assetIds).toBeUndefined()
  const started = { generationStartedAt: 5 }
  expect(undo({ data: started }, { ...now, data: started }).data).toEqual({
    generationStartedAt: null,
  })
})

test('without a run the status belongs to the edit', () => {
  expect(undo({ status: 'ready' }, { status: 'stale' }).status).toBe('ready')
})

test('a paid preview survives undo, and so does the conversation', () => {
  expect(undo({}, { data: { localImagePreview: '{}' } }).data?.localImagePreview).toBe('{}')
  const earlier = graphOf([node('n', 'text-display')])
  const assistant = { messages: [{ id: 'm', role: 'user' as const, content: '' }] }
  expect(keepRunState(earlier, { ...earlier, nodes: [], assistant }).assistant).toBe(assistant)
  expect(keepRunState(earlier, { ...earlier, nodes: [] })).toBe(earlier)
})
