import { effectiveSelection, selectedGroups } from '../flow/selection'
import { CanvasLimits } from '../limits'
import { cutText } from '../text'
import type { Dataflow, DataflowGroup, Id } from '../types'
import { hasRoomFor } from './edit'

export function groupLabel(graph: Dataflow, group: DataflowGroup): string {
  return group.title || `分组 ${(graph.groups ?? []).indexOf(group) + 1}`
}

/** Makes one group of the selected items; selected groups merge into it. */
export function groupItems(graph: Dataflow, selection: Iterable<Id>, newId: Id): Dataflow {
  const selected = new Set(selection)
  const memberIds = [...effectiveSelection(graph, selected)]
  if (selected.size < 2 || memberIds.length < 2) return graph
  const moved = new Set(memberIds)
  const isThere = ({ memberIds: ids }: DataflowGroup) =>
    ids.length === moved.size && ids.every(id => moved.has(id))
  if (graph.groups?.some(isThere)) return graph
  const others = (graph.groups ?? [])
    .filter(({ id }) => !selected.has(id))
    // Nothing is in two groups: no other canvas would take them.
    .map(group => ({ ...group, memberIds: group.memberIds.filter(id => !moved.has(id)) }))
    .filter(group => group.memberIds.length >= 2)
  const without = { ...graph, groups: others }
  if (!hasRoomFor(without, { groups: 1 })) return graph
  return { ...graph, groups: [...others, { id: newId, memberIds }] }
}

/** Dissolves the selected groups; their members become the selection. */
export function ungroupItems(
  graph: Dataflow,
  selection: Iterable<Id>,
): { graph: Dataflow; selection: Id[] } {
  const dissolved = selectedGroups(graph, selection)
  if (dissolved.length === 0) return { graph, selection: [...selection] }
  const groups = (graph.groups ?? []).filter(group => !dissolved.includes(group))
  return {
    graph: { ...graph, groups },
    selection: [
      ...effectiveSelection(
        graph,
        dissolved.map(({ id }) => id),
      ),
    ],
  }
}

/** A blank title changes nothing. */
export function renameGroup(graph: Dataflow, groupId: Id, text: string): Dataflow {
  const title = cutText(text.trim(), CanvasLimits.titleLength)
  const group = graph.groups?.find(({ id }) => id === groupId)
  if (!group || !title || title === groupLabel(graph, group)) return graph
  return {
    ...graph,
    groups: graph.groups?.map(item => (item === group ? { ...item, title } : item)),
  }
}
