import { indexOf } from '../../model/flow/graph-index'
import { panTo } from '../../model/geometry/view'
import { dataText } from '../../model/nodes/node-data'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'

/** Runs a node for the user, and brings the sheet into sight that waits for its pictures. */
export async function runNode(editor: Editor, nodeId: Id): Promise<void> {
  const { session, runner } = editor
  const unfollow = session.state.subscribe(({ graph }) => {
    const node = indexOf(graph).nodes.get(nodeId)
    const sheetId = node?.status === 'running' && dataText(node, 'generationResultNodeId')
    if (!sheetId) return
    unfollow()
    showSheet(editor, sheetId)
  })
  await runner.run(nodeId)
  unfollow()
}

function showSheet({ viewport, scene, state }: Editor, id: Id): void {
  const box = scene.getState().boxes.get(id)
  if (!box) return
  const view = panTo(box, viewport.target, viewport.size, state.getState().panel)
  if (view.x !== viewport.target.x || view.y !== viewport.target.y) viewport.move(view)
}
