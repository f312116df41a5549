import { effectiveSelection, selectedGroups } from '../../model/flow/selection'
import type { Axis, Side } from '../../model/geometry/align'
import { groupItems, ungroupItems } from '../../model/graph/groups'
import { alignSelection, distributeSelection, tidyCanvas } from '../../model/graph/layout'
import { linksOutOf, removeLinks } from '../../model/graph/links'
import { removeItems } from '../../model/graph/remove'
import { newId } from '../../model/new-id'
import type { Editor } from '../editor'
import { showAll } from '../view-commands'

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
  const isRunning = graph.nodes.some(
    ({ id, status }) => ids.has(id) && (status === 'running' || runs.has(id)),
  )
  if (isRunning) {
    editor.notify('请先停止等待所选节点的任务')
    return
  }
  const dependants = linksOutOf(graph, ids).length
  const question = `删除后会断开 ${dependants} 个下游连接，保留已有结果。继续吗？`
  if (dependants > 0 && !(await editor.ask(question))) return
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
  const { selection } = editor.state.getState()
  const { selection: members } = ungroupItems(graph, selection)
  editor.edit(now => ungroupItems(now, selection).graph)
  editor.select(members)
}

/** Opens the name of the one selected group. */
export function renameSelectedGroup({ session, state, open }: Editor): void {
  const { graph } = session.state.getState()
  const { selection } = state.getState()
  const groups = selectedGroups(graph, selection)
  if (groups.length === 1) open({ what: 'name', id: groups[0].id })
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
