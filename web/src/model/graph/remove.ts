import { effectiveSelection } from '../flow/selection'
import type { Dataflow, Id } from '../types'
import { markStale, repairGroups } from './edit'
import { linksOutOf, removeLinks } from './links'

/** Removes nodes, notes and groups. Display nodes fed from them keep what they showed. */
export function removeItems(graph: Dataflow, selection: Iterable<Id>): Dataflow {
  const selected = new Set(selection)
  const removed = effectiveSelection(graph, selected)
  for (const id of selected) removed.add(id)
  const exists = [...graph.nodes, ...(graph.notes ?? []), ...(graph.groups ?? [])].some(({ id }) =>
    removed.has(id),
  )
  if (!exists) return graph

  const stale = markStale(graph, removed)
  const settled = removeLinks(stale, linksOutOf(stale, removed))
  return repairGroups({
    ...settled,
    nodes: settled.nodes.filter(({ id }) => !removed.has(id)),
    links: settled.links.filter(
      ({ from, to }) => !removed.has(from.nodeId) && !removed.has(to.nodeId),
    ),
    ...(settled.notes && { notes: settled.notes.filter(({ id }) => !removed.has(id)) }),
    ...(settled.groups && { groups: settled.groups.filter(({ id }) => !removed.has(id)) }),
  })
}
