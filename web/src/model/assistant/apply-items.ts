import { repairGroups } from '../graph/edit'
import type { Dataflow, DataflowGroup, DataflowNote, Id } from '../types'
import type { WorkflowReply } from './reply'

const longestNoteId = 80

/** Writes and removes notes. `ids` learns the new ones by the names that the reply gives them. */
export function applyNotes(
  graph: Dataflow,
  entries: WorkflowReply['notes'],
  ids: Map<string, Id>,
  newId: () => Id,
): Dataflow {
  if (entries.length === 0) return graph
  if (new Set(entries.map(({ id }) => id)).size < entries.length) {
    throw new Error('画布备注包含重复操作')
  }
  const notes = new Map((graph.notes ?? []).map(note => [note.id, note]))
  for (const entry of entries) {
    const present = notes.get(entry.id)
    if (entry.action === 'delete') {
      if (!notes.delete(entry.id)) throw new Error('要删除的备注已不存在')
      continue
    }
    if (!present && entry.id.length > longestNoteId) throw new Error('新备注 ID 无效')
    const { text, x, y, width } = entry
    const note: DataflowNote = { ...present, id: present?.id ?? newId(), text, x, y, width }
    notes.set(note.id, note)
    if (!ids.has(entry.id)) ids.set(entry.id, note.id)
  }
  return { ...graph, notes: [...notes.values()] }
}

/**
 * Makes, changes and dissolves groups. `known` are those from before the reply: one that lost its members with deleted
 * nodes may still be named.
 */
export function applyGroups(
  graph: Dataflow,
  known: readonly DataflowGroup[],
  entries: WorkflowReply['groups'],
  ids: ReadonlyMap<string, Id>,
  newId: () => Id,
): Dataflow {
  if (entries.length === 0) return repairGroups(graph)
  if (new Set(entries.map(({ id }) => id)).size < entries.length) {
    throw new Error('画布分组包含重复操作')
  }
  const present = new Set([...graph.nodes, ...(graph.notes ?? [])].map(({ id }) => id))
  let groups = graph.groups ?? []
  for (const entry of entries) {
    const before = known.find(({ id }) => id === entry.id)
    if (entry.action === 'delete') {
      if (!before) throw new Error('要删除的分组已不存在')
      groups = groups.filter(({ id }) => id !== entry.id)
      continue
    }
    const memberIds = [...new Set(entry.memberIds.map(id => ids.get(id) ?? id))].filter(id =>
      present.has(id),
    )
    if (memberIds.length < 2) throw new Error('分组需要至少两个有效的节点或备注')
    const title = entry.title ?? before?.title
    const group: DataflowGroup = {
      ...before,
      id: before?.id ?? newId(),
      memberIds,
      ...(title && { title }),
    }
    // Whatever is grouped anew leaves the group that it was in.
    const others = groups.map(other => ({
      ...other,
      memberIds: other.memberIds.filter(id => !memberIds.includes(id)),
    }))
    const place = groups.findIndex(({ id }) => id === group.id)
    groups = place < 0 ? [...others, group] : others.with(place, group)
  }
  return repairGroups({ ...graph, groups })
}
