import { indexOf } from '../../model/flow/graph-index'
import { busyState } from '../../model/nodes/run-state'
import type { Dataflow, Id } from '../../model/types'
import type { Editor } from '../editor'

const riskOfPayingTwice = '上次请求可能已完成并扣费，重新提交可能再次付费。仍要提交吗？'

/**
 * Lets go of what a node has ordered, so that the same may be ordered anew: `forget` takes it off the node. Asks the user
 * first, unless it is certain that nobody works for the order; then the node holds none any more. False when it stays.
 */
export async function letGo(
  editor: Editor,
  nodeId: Id,
  forget: (graph: Dataflow) => Dataflow = graph => graph,
): Promise<boolean> {
  const { graph } = editor.session.state.getState()
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node) return false
  if (busyState(node, false) !== 'no' && !(await editor.ask(riskOfPayingTwice))) return false
  return forget(graph) === graph || editor.edit(forget, { record: false })
}

/** Orders the edit that a card shows or waits for once more, on a card of its own; the old order can still be asked for. */
export async function repeatEdit(editor: Editor, nodeId: Id): Promise<void> {
  if (await letGo(editor, nodeId)) await editor.edits.control(nodeId, 'again')
}
