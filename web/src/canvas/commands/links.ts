import { checkLink, linkFaultMessage, replaceLinkQuestion } from '../../model/flow/links'
import { createDisplayForPort } from '../../model/graph/create'
import { hasRoomFor } from '../../model/graph/edit'
import { connect } from '../../model/graph/links'
import { newId } from '../../model/new-id'
import type { Point, PortRef } from '../../model/types'
import type { Editor } from '../editor'
import { flash } from '../feedback'

/** Joins an output and an input, after a question when that pushes another link out. */
export async function connectPorts(editor: Editor, from: PortRef, to: PortRef): Promise<void> {
  const { graph } = editor.session.state.getState()
  const link = { id: newId(), from, to }
  const check = checkLink(graph, link, { replaceExisting: true })
  if (!check.ok) return editor.notify(linkFaultMessage(graph, link, check.reason))
  if (check.replaces && !(await editor.ask(replaceLinkQuestion))) return
  // The canvas may have changed while the question stood.
  editor.edit(now => {
    const again = checkLink(now, link, { replaceExisting: true })
    return again.ok ? connect(now, link, again.replaces) : now
  })
  flash(editor, to.nodeId, 'success')
}

/** Shows what an output gives on a new card at this place. */
export function dropWire(editor: Editor, from: PortRef, at: Point): void {
  if (!hasRoomFor(editor.session.state.getState().graph, { nodes: 1, links: 1 })) {
    editor.notify('画布节点或连线已达上限，请先清理再添加')
    return
  }
  const ids = { nodeId: newId(), linkId: newId() }
  editor.edit(graph => createDisplayForPort(graph, from, at, ids))
  if (!editor.scene.getState().cards.has(ids.nodeId)) return
  editor.select([ids.nodeId])
  flash(editor, ids.nodeId, 'success')
}
