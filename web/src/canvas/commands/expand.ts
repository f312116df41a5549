import { type ExpandTask, expandTaskOf, taskText } from '../../model/edits/tasks'
import { indexOf } from '../../model/flow/graph-index'
import { updateNode } from '../../model/graph/edit'
import {
  applyExpandResult,
  createExpandNode,
  expandSource,
  isUntouchedExpansion,
  keepExpandTask,
} from '../../model/graph/expansions'
import { removeItems } from '../../model/graph/remove'
import { clamp } from '../../model/limits'
import { newId } from '../../model/new-id'
import { dataText, withData } from '../../model/nodes/node-data'
import type { Dataflow, Id, View } from '../../model/types'
import { makeExpansion } from '../../runs/edits/order'
import { RequestOver } from '../../runs/wait-for-generation'
import type { Editor } from '../editor'

const unrecorded = { record: false }

const graphNow = ({ session }: Editor): Dataflow => session.state.getState().graph

/** Puts an expand node beside the picture of a card and opens its frame. */
export function expandPicture(editor: Editor, nodeId: Id): void {
  if (!editor.isEditable()) return
  const { viewport, scene } = editor
  const viewBefore = viewport.target
  const ids = { nodeId: newId(), linkId: newId() }
  const measures = editor.measures.state.getState()
  editor.edit(graph => createExpandNode(graph, nodeId, ids, { measures }))
  const box = scene.getState().boxes.get(ids.nodeId)
  if (!box) {
    editor.notify('无法添加扩图节点，请检查图片或节点数量')
    return
  }
  editor.select([ids.nodeId])
  editor.open({ what: 'expand', id: ids.nodeId, viewBefore })
  const scale = clamp(viewBefore.scale, 0.6, 1)
  const { panel } = editor.state.getState()
  const free = viewport.size.width - (panel?.widened ? panel.width : 0)
  viewport.move({
    x: free * 0.6 - (box.x + box.width / 2) * scale,
    y: 64 - box.y * scale,
    scale,
  })
}

/** Opens the frame of an expand node that is there. */
export function openExpansion(editor: Editor, nodeId: Id): void {
  if (!editor.isEditable()) return
  editor.edit(graph => setClosed(graph, nodeId, false), unrecorded)
  editor.select([nodeId])
  editor.open({ what: 'expand', id: nodeId })
}

function setClosed(graph: Dataflow, nodeId: Id, isClosed: boolean): Dataflow {
  return updateNode(graph, nodeId, node =>
    (node.data?.expandClosed === true) === isClosed
      ? node
      : withData(node, { expandClosed: isClosed }),
  )
}

/** Leaves the frame. A node that was made for it and never used goes, and the view from before comes back. */
export function closeExpansion(editor: Editor, nodeId: Id, viewBefore?: View): void {
  const { viewport } = editor
  const before = graphNow(editor)
  const node = indexOf(before).nodes.get(nodeId)
  editor.close(nodeId)
  if (viewBefore && node && isUntouchedExpansion(node)) {
    const source = expandSource(before, nodeId)
    editor.edit(graph => removeItems(graph, [nodeId]), unrecorded)
    if (source) editor.select([source.from.nodeId])
    viewport.move(viewBefore)
  } else {
    editor.edit(graph => setClosed(graph, nodeId, true), unrecorded)
  }
  viewport.stage?.focus()
}

/** Opens the frame again whose order was under way when the canvas was left; it then asks for the result. */
export function resumeExpansion(editor: Editor): void {
  if (!editor.isEditable() || editor.state.getState().open) return
  const waiting = graphNow(editor).nodes.find(
    node =>
      node.kind === 'image-expand' && node.data?.expandTask && node.data.expandClosed !== true,
  )
  if (!waiting) return
  editor.select([waiting.id])
  editor.open({ what: 'expand', id: waiting.id })
}

interface Watch {
  signal: AbortSignal
  onPreview(picture: Blob): void
}

/**
 * Enlarges a picture as `plan` says, and puts the result on the node. While the node holds an order, that is asked for
 * instead and nothing new is paid. Rejects with a text for the user.
 */
export async function runExpansion(
  editor: Editor,
  nodeId: Id,
  plan: ExpandTask | undefined,
  watch: Watch,
): Promise<void> {
  const { session, edits } = editor
  const node = indexOf(graphNow(editor)).nodes.get(nodeId)
  const saved = node && expandTaskOf(node)
  const task = saved ?? plan
  if (!node || !task) throw new Error('扩图原图已断开')
  const keep = (text: string | null) =>
    session.edit(graph => keepExpandTask(graph, nodeId, text, task.assetId), unrecorded)
  const written = saved ? dataText(node, 'expandTask') : taskText(task)
  if (!saved && !(await keep(written))) {
    // The next try must not take this for an order that was placed.
    keep(null)
    throw new Error('扩图任务尚未保存，请重试')
  }

  let isSent = saved !== undefined
  const onSend = () => {
    isSent = true
  }
  const options = { ...watch, isResumed: isSent, onSend }
  const made = await makeExpansion(edits.tools(task.canvasId), task, options).catch(error => {
    // Nobody works for it, so there is nothing to ask for.
    if (!isSent || error instanceof RequestOver) keep(null)
    throw error
  })
  watch.signal.throwIfAborted()
  let isApplied = false
  await editor.edit(graph => {
    const changed = applyExpandResult(graph, nodeId, { ...made, task, taskText: written })
    isApplied = changed !== graph
    return changed
  }, unrecorded)
  // Should the canvas not be saved, it says so itself, and what it had stored leads back to the result.
  if (!isApplied) throw new Error('扩图结果状态尚未保存，请重试')
}
