import { noteTypography } from '../../host/note-typography'
import { findFreeSpot } from '../../model/geometry/free-spot'
import { toGraph } from '../../model/geometry/view'
import { hasRoomFor } from '../../model/graph/edit'
import { addNote } from '../../model/graph/notes'
import { paletteNode } from '../../model/graph/palette'
import { removeItems } from '../../model/graph/remove'
import { clampPlace } from '../../model/limits'
import { newId } from '../../model/new-id'
import { paletteWidth } from '../../model/nodes/kinds'
import type { Dataflow, Id, NodeKind, Point } from '../../model/types'
import type { Editor } from '../editor'
import { freeStage, revealNode } from '../view-commands'

/** The middle of the stage, in graph units. */
export function middleOf(editor: Editor): Point {
  const { width, height } = freeStage(editor)
  return toGraph({ x: width / 2, y: height / 2 }, editor.viewport.target)
}

/** Adds a node of this kind near the middle of the stage; nothing on a full canvas. */
export function createNode(editor: Editor, kind: NodeKind): Id | undefined {
  const { session, catalog } = editor
  if (!hasRoomFor(session.state.getState().graph, { nodes: 1 })) {
    editor.notify('画布节点已达上限，请先清理再添加')
    return undefined
  }
  const middle = middleOf(editor)
  const width = paletteWidth(kind)
  const wanted = { x: middle.x - width / 2, y: middle.y - 160, width, height: 440 }
  const at = clampPlace(findFreeSpot(editor.items(), wanted))
  const node = paletteNode(kind, newId(), at, catalog.state.getState())
  editor.edit(graph => ({ ...graph, nodes: [...graph.nodes, node] }))
  editor.select([node.id])
  revealNode(editor, node.id)
  return node.id
}

/** Adds an empty note and opens it. */
export async function createNote(editor: Editor): Promise<void> {
  const id = newId()
  const typography = await noteTypography()
  const measures = editor.measures.state.getState()
  editor.edit(graph => addNote(graph, id, middleOf(editor), typography, measures))
  if (!editor.scene.getState().boxes.has(id)) return
  editor.select([id])
  revealNode(editor, id)
  editor.open({ what: 'note', id })
}

/** Takes away a note in which nothing was written; undo goes straight to what was there before it. */
export function removeEmptyNote(editor: Editor, id: Id): void {
  const isEmpty = ({ notes = [] }: Dataflow) =>
    notes.some(note => note.id === id && !note.text?.trim())
  editor.edit(graph => (isEmpty(graph) ? removeItems(graph, [id]) : graph), { record: false })
}
