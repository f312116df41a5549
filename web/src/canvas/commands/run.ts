import { indexOf } from '../../model/flow/graph-index'
import { panTo } from '../../model/geometry/view'
import { forgetRequest } from '../../model/graph/runs'
import { dataText } from '../../model/nodes/node-data'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'
import { letGo } from './let-go'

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

/** Orders anew what a node has ordered before without ever hearing of it, if the user takes the risk. */
export async function orderAgain(editor: Editor, nodeId: Id): Promise<void> {
  const isFree = await letGo(editor, nodeId, graph => forgetRequest(graph, nodeId, Date.now()))
  if (isFree) await runNode(editor, nodeId)
}

function showSheet({ viewport, scene, state }: Editor, id: Id): void {
  const box = scene.getState().boxes.get(id)
  if (!box) return
  const view = panTo(box, viewport.target, viewport.size, state.getState().panel)
  if (view.x !== viewport.target.x || view.y !== viewport.target.y) viewport.move(view)
}
