import { expect, test } from 'vitest'
import type { HistoryEntry, HistoryFile } from '../../api/history'
import { coverOf, mergeEntries, outputsOf } from './entries'

const entry = (id: string, change: Partial<HistoryEntry> = {}): HistoryEntry => ({
  ...{ id, status: 'success', modelId: 'm', assets: [] },
  ...change,
})

test('an entry that comes again keeps its place and takes the new content', () => {
  const merged = mergeEntries([entry('a'), entry('b')], [entry('a', { prompt: 'new' }), entry('c')])
  expect(merged).toEqual([entry('a', { prompt: 'new' }), entry('b'), entry('c')])
})

test('the first picture of the results is the cover, and a film only without one', () => {
  const file = (id: string, sortOrder: number, change: Partial<HistoryFile> = {}): HistoryFile => ({
    ...{ id, sortOrder, kind: 'output', mimeType: 'image/png', createdAt: '1' },
    ...change,
  })
  const film = file('film', 0, { mimeType: 'video/mp4' })
  const assets = [file('late', 2, { createdAt: '2' }), file('early', 2), film]
  const work = entry('a', { assets: [file('source', -1, { kind: 'input' }), ...assets] })
  expect(outputsOf(work).map(({ id }) => id)).toEqual(['film', 'early', 'late'])
  expect(coverOf(work)?.id).toBe('early')
  expect(coverOf(entry('b', { assets: [film] }))?.id).toBe('film')
  expect(coverOf(entry('c'))).toBeUndefined()
})
