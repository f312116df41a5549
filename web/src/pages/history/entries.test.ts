import { expect, test } from 'vitest'
import type { HistoryEntry, HistoryFile } from '../../api/history'
import { coverOf, fileNameOf, mergeEntries, outputsOf, readOn } from './entries'

const entry = (id: string, change: Partial<HistoryEntry> = {}): HistoryEntry => ({
  ...{ id, status: 'success', modelId: 'm', assets: [] },
  ...change,
})

test('an entry that comes again keeps its place and takes the new content', () => {
  const merged = mergeEntries([entry('a'), entry('b')], [entry('a', { prompt: 'new' }), entry('c')])
  expect(merged).toEqual([entry('a', { prompt: 'new' }), entry('b'), entry('c')])
})

test('reading on leaves nothing out, whatever is deleted or made meanwhile', async () => {
  const all = Array.from({ length: 200 }, (_, at) => entry(`${at}`))
  let works = all
  let known = all.slice(0, 48)
  const read = async (offset: number, limit: number) => works.slice(offset, offset + limit)
  const further = async () => {
    const part = await readOn(read, new Set(known.map(({ id }) => id)))
    known = mergeEntries(known, part.entries)
    return part.hasMore
  }
  expect([await further(), known.length]).toEqual([true, 72])
  works = [entry('new'), ...all.slice(0, 10), ...all.slice(50)]
  while (await further());
  expect(known.map(({ id }) => id)).toEqual(all.map(({ id }) => id))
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

test('a file is called by its prompt, and never hidden', () => {
  const names = ['远山\n  晨雾 ', '.5 米高', '...'].map(prompt =>
    fileNameOf(entry('a', { prompt })),
  )
  expect(names).toEqual(['远山 晨雾', '5 米高', '生成记录'])
})
