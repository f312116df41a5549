import type { Dataflow, DataflowGroup, Id } from '../types'

/** Each grouped node or note with its group. A group with one member left binds nothing. */
export function groupsByMember(graph: Dataflow): Map<Id, DataflowGroup> {
  const members = new Map<Id, DataflowGroup>()
  if (!graph.groups?.length) return members
  const present = new Set([...graph.nodes, ...(graph.notes ?? [])].map(({ id }) => id))
  for (const group of graph.groups) {
    const memberIds = group.memberIds.filter(id => present.has(id))
    if (memberIds.length >= 2) for (const id of memberIds) members.set(id, group)
  }
  return members
}

/** What a press on a node or note picks: its group, when it has one. */
export function itemOf(graph: Dataflow, id: Id): Id {
  return groupsByMember(graph).get(id)?.id ?? id
}

/** The nodes and notes of a selection, with groups replaced by their members. */
export function effectiveSelection(graph: Dataflow, selection: Iterable<Id>): Set<Id> {
  const selected = new Set(selection)
  const effective = new Set<Id>()
  const members = groupsByMember(graph)
  for (const { id } of [...graph.nodes, ...(graph.notes ?? [])]) {
    if (selected.has(id) || selected.has(members.get(id)?.id ?? '')) effective.add(id)
  }
  return effective
}

/** The selected groups, in graph order. */
export function selectedGroups(graph: Dataflow, selection: Iterable<Id>): DataflowGroup[] {
  const selected = new Set(selection)
  return (graph.groups ?? []).filter(({ id }) => selected.has(id))
}

/**
 * A selection after the graph has changed: what is gone is left out, and grouped items stand for their group, but for those of
 * one group that were selected by themselves.
 */
export function keptSelection(graph: Dataflow, selection: ReadonlySet<Id>): ReadonlySet<Id> {
  if (selection.size === 0) return selection
  const items = [...graph.nodes, ...(graph.notes ?? []), ...(graph.groups ?? [])]
  const present = new Set(items.map(({ id }) => id))
  const members = groupsByMember(graph)
  const left = new Set([...selection].filter(id => present.has(id)))
  const picked = new Set([...left].map(id => members.get(id)?.id ?? id))
  const isInside = picked.size === 1 && ![...picked].some(id => left.has(id))
  const kept = isInside ? left : picked
  const isSame = kept.size === selection.size && [...kept].every(id => selection.has(id))
  return isSame ? selection : kept
}
