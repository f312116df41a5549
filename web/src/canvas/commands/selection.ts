import {
  effectiveSelection,
  itemOf,
  keptSelection,
  selectedGroups,
} from '../../model/flow/selection'
import type { Axis, Side } from '../../model/geometry/align'
import { groupItems, ungroupItems } from '../../model/graph/groups'
import { alignSelection, distributeSelection, tidyCanvas } from '../../model/graph/layout'
import { linksOutOf, removeLinks } from '../../model/graph/links'
import { removeItems } from '../../model/graph/remove'
import { newId } from '../../model/new-id'
import { busyState } from '../../model/nodes/run-state'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'
import { showAll } from '../view-commands'

/** What is selected, with groups in place of what is selected in them. */
function selectedItems({ session, state }: Editor): Set<Id> {
  const { graph } = session.state.getState()
  return new Set([...state.getState().selection].map(id => itemOf(graph, id)))
}

/**
 * Selects a card, note or group; with `isAdded` beside the others, or no longer when it was selected. What is in a group stands
 * for it at first, and for itself from then on, also with others of that group; beside anything else it stands for its group.
 */
export function pick(editor: Editor, id: Id, isAdded: boolean): void {
  const { session, state, select } = editor
  const { selection } = state.getState()
  const { graph } = session.state.getState()
  const item = itemOf(graph, id)
  const items = selectedItems(editor)
  const isInside = items.size === 1 && items.has(item) && !(isAdded && selection.has(item))
  const [picked, before] = isInside ? [id, selection] : [item, items]
  const others = [...before].filter(other => other !== picked)
  const added = before.has(picked) ? others : [...others, picked]
  if (isAdded) select(keptSelection(graph, new Set(added)))
  else select(before.has(picked) ? before : [picked])
}

/** Takes the selected link or items away, after a question when others depend on them. */
export async function deleteSelection(editor: Editor): Promise<void> {
  const { session, state } = editor
  const { selection, selectedLink } = state.getState()
  if (selectedLink) {
    editor.edit(graph => removeLinks(graph, [selectedLink]))
    state.setState({ selectedLink: null })
    return
  }
  const { graph, runs } = session.state.getState()
  const ids = effectiveSelection(graph, selection)
  const nodes = graph.nodes.filter(({ id }) => ids.has(id))
  const ordered = nodes.filter(node => busyState(node, false) === 'ordered')
  if (ordered.some(({ id }) => runs.has(id))) {
    editor.notify('请先停止等待所选节点的任务')
    return
  }
  const waiting = nodes.filter(({ id }) => runs.has(id))
  const dependants = linksOutOf(graph, ids).length
  const losses = [
    ordered.length > 0 && `${ordered.length} 个节点有已提交的付费任务，删除后无法再取回结果。`,
    waiting.length > 0 && `${waiting.length} 个节点正在等待付费结果，删除后结果会丢失。`,
    dependants > 0 && `删除后会断开 ${dependants} 个下游连接，保留已有结果。`,
  ].filter(Boolean)
  if (losses.length > 0 && !(await editor.ask(`${losses.join('')}继续吗？`))) return
  editor.edit(now => removeItems(now, selection))
  editor.select([])
}

export function groupSelection(editor: Editor): void {
  const { selection } = editor.state.getState()
  const id = newId()
  editor.edit(graph => groupItems(graph, selection, id))
  const { groups } = editor.session.state.getState().graph
  if (groups?.some(group => group.id === id)) editor.select([id])
}

export function ungroupSelection(editor: Editor): void {
  const { graph } = editor.session.state.getState()
  const items = selectedItems(editor)
  const { selection: members } = ungroupItems(graph, items)
  editor.edit(now => ungroupItems(now, items).graph)
  editor.select(members)
}

/** Opens the name of the one selected group. */
export function renameSelectedGroup(editor: Editor): void {
  const { graph } = editor.session.state.getState()
  const groups = selectedGroups(graph, selectedItems(editor))
  if (groups.length === 1) editor.open({ what: 'name', id: groups[0].id })
}

export function align(editor: Editor, side: Side): void {
  const { selection } = editor.state.getState()
  editor.edit(graph => alignSelection(graph, selection, side, editor.measures.state.getState()))
}

export function distribute(editor: Editor, axis: Axis): void {
  const { selection } = editor.state.getState()
  editor.edit(graph =>
    distributeSelection(graph, selection, axis, editor.measures.state.getState()),
  )
}

export function tidy(editor: Editor): void {
  editor.edit(graph => tidyCanvas(graph, editor.measures.state.getState()))
  showAll(editor)
}
