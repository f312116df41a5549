import { type HistoryEntry, type HistoryFile, historyPageSize } from '../../api/history'
import { cutText } from '../../model/text'
import type { Id } from '../../model/types'

/** An entry that comes again, since newer works have moved it down, keeps its place and takes the new content. */
export function mergeEntries(known: HistoryEntry[], more: HistoryEntry[]): HistoryEntry[] {
  const byId = new Map(known.map(entry => [entry.id, entry]))
  for (const entry of more) byId.set(entry.id, entry)
  return [...byId.values()]
}

export interface HistoryPart {
  entries: HistoryEntry[]
  hasMore: boolean
}

/**
 * Reads on behind the known works. Those that were deleted since, here or elsewhere, have moved all others up: what is
 * read has to begin with a known one, or something was left out before it.
 */
export async function readOn(
  read: (offset: number, limit: number) => Promise<HistoryEntry[]>,
  known: ReadonlySet<Id>,
): Promise<HistoryPart> {
  let offset = Math.max(0, known.size - 1)
  const limit = historyPageSize + (known.size > 0 ? 1 : 0)
  let entries = await read(offset, limit)
  const hasMore = entries.length === limit
  while (offset > 0 && !known.has(entries[0]?.id)) {
    // New works move them down again, so both parts overlap.
    offset = Math.max(0, offset - historyPageSize / 2)
    entries = mergeEntries(await read(offset, historyPageSize), entries)
  }
  return { entries, hasMore }
}

export const isVideo = ({ mimeType }: HistoryFile) => mimeType.startsWith('video/')

/** The results of a work in their order. */
export function outputsOf({ assets }: HistoryEntry): HistoryFile[] {
  const age = ({ createdAt = '' }: HistoryFile) => createdAt
  return assets
    .filter(({ kind }) => kind === 'output')
    .sort((a, b) => a.sortOrder - b.sortOrder || (age(a) < age(b) ? -1 : age(a) > age(b) ? 1 : 0))
}

/** What stands for a work in the list: its first picture, else its first film. */
export function coverOf(entry: HistoryEntry): HistoryFile | undefined {
  const outputs = outputsOf(entry)
  return outputs.find(file => !isVideo(file)) ?? outputs[0]
}

export const titleOf = ({ aiCanvas, prompt }: HistoryEntry) =>
  aiCanvas?.title || prompt || '生成记录'

/** What its files are called, without an ending. File managers hide names that begin with a dot. */
export function fileNameOf(entry: HistoryEntry): string {
  const title = titleOf(entry).replace(/^[\s.]+/, '')
  return cutText(title.replace(/\s+/g, ' '), 40).trim() || '生成记录'
}

export const timeOf = ({ completedAt, submittedAt }: HistoryEntry) =>
  completedAt ?? submittedAt ?? ''

export const statusLabels: Record<string, string> = {
  success: '已完成',
  partial: '部分完成',
  failed: '失败',
}
