import { type LocalPreview, localPreviewOf } from '../../model/edits/local-image'
import { type ImageEditTask, previewTaskOf } from '../../model/edits/tasks'
import { indexOf } from '../../model/flow/graph-index'
import { updateNode } from '../../model/graph/edit'
import { type EditedPicture, setEditStatus } from '../../model/graph/edit-results'
import {
  adoptLocalPreviewNode,
  beginLocalPreview,
  keepLocalEdit,
  pendingPreview,
  setLocalPreview,
} from '../../model/graph/local-previews'
import { newId } from '../../model/new-id'
import { dataText, withData } from '../../model/nodes/node-data'
import type { Dataflow, Id } from '../../model/types'
import { orderEdit, takeEdited } from '../../runs/edits/order'
import { startOrder } from '../../runs/paid-order'
import type { Editor } from '../editor'

/**
 * Edits whose result is only shown until the user adopts it. The node of the picture holds the order, and then the
 * result; a card beside it shows how it goes, also when the editor is closed.
 */

const unrecorded = { record: false }

const nodeNow = ({ session }: Editor, nodeId: Id) =>
  indexOf(session.state.getState().graph).nodes.get(nodeId)

function previewNow(editor: Editor, nodeId: Id, assetId: Id): LocalPreview | null {
  const node = nodeNow(editor, nodeId)
  return (node && localPreviewOf(node, assetId)) ?? null
}

/** Forgets the order for a picture; its result stays. */
export function forgetPreviewTask(graph: Dataflow, nodeId: Id, assetId: Id): Dataflow {
  const node = indexOf(graph).nodes.get(nodeId)
  return keepLocalEdit(graph, nodeId, null, (node && localPreviewOf(node, assetId)) ?? null)
}

/**
 * Places an order once it is stored, or only asks for one that was placed before. Resolves when it is under way;
 * rejects with a text for the user when nothing was ordered.
 */
export async function startLocalPreview(
  editor: Editor,
  nodeId: Id,
  task: ImageEditTask,
  isResumed: boolean,
): Promise<void> {
  const { session, work, runner, edits } = editor
  if (!editor.isEditable() || (isResumed && work.isWaiting(nodeId))) return
  if (work.isWaiting(nodeId)) throw new Error('图片正在处理，请稍后再试')
  const { assetId } = task
  const before = previewNow(editor, nodeId, assetId)
  const ids = { nodeId: newId(), linkId: newId() }
  const forget = () => editor.edit(graph => forgetPreviewTask(graph, nodeId, assetId), unrecorded)
  const note = (status: 'queued' | 'error', error: string) =>
    session.edit(graph => {
      const card = pendingPreview(graph, nodeId, assetId)
      return card ? setEditStatus(graph, card.id, task, status, Date.now(), { error }) : graph
    }, unrecorded)

  const isKept = await session.edit(
    graph => keepLocalEdit(beginLocalPreview(graph, nodeId, task, ids), nodeId, task, before),
    unrecorded,
  )
  if (!isKept) {
    const unkept = '编辑任务尚未保存，请重试'
    // The next try must not take this for an order that was placed.
    if (!isResumed) forget()
    note('error', unkept)
    throw new Error(unkept)
  }

  startOrder(work, nodeId, {
    requestId: task.requestId,
    isSent: isResumed,
    failure: '生成失败',
    async carryOut(order) {
      const { signal, tell } = order
      const unwatch = runner.progress.watch(task.requestId, tell)
      try {
        const tools = edits.tools(task.canvasId)
        const generationId = await orderEdit(tools, task, order)
        // Marked places are put back into the picture like selected ones.
        const [result] = await takeEdited(tools, { ...task, mode: 'erase' }, generationId, signal)
        signal.throwIfAborted()
        const isStored = await session.edit(
          graph => showResult(graph, nodeId, task, result),
          unrecorded,
        )
        if (!isStored) session.setStatus('预览尚未保存，请采用结果或查询原任务后重试')
      } finally {
        unwatch()
      }
    },
    noteEnd({ status, error, isOver }) {
      if (isOver) forget()
      const stopped = isOver ? '已取消提交' : '已停止等待，点击“查询结果”继续获取原任务。'
      note(status, status === 'queued' ? stopped : error)
    },
  })
}

function showResult(
  graph: Dataflow,
  nodeId: Id,
  task: ImageEditTask,
  result: EditedPicture,
): Dataflow {
  const { assetId: sourceAssetId, maskAssetId, width, height } = task
  const { featherPercent, selection, annotations } = task
  const made = { assetId: result.assetId, sourceAssetId, maskAssetId, width, height }
  const preview = { ...made, featherPercent, selection, annotations }
  const kept = keepLocalEdit(graph, nodeId, null, preview)
  return setLocalPreview(kept, nodeId, sourceAssetId, result, Date.now())
}

/** Asks for all such orders that were under way when the canvas was left. */
export function resumeLocalPreviews(editor: Editor): void {
  const { graph, canvasId } = editor.session.state.getState()
  for (const card of graph.nodes) {
    if (card.status !== 'running' || card.data?.localImagePendingAdoption !== true) continue
    const sourceId = dataText(card, 'localImageSourceNodeId')
    const source = indexOf(graph).nodes.get(sourceId)
    const task = source && previewTaskOf(source, dataText(card, 'localImageSourceAssetId'))
    if (task?.canvasId === canvasId) startLocalPreview(editor, sourceId, task, true).catch(() => {})
  }
}

/** Makes a result that was only shown a picture of the canvas. Rejects when the canvas is full. */
export function adoptLocalPreview(
  editor: Editor,
  nodeId: Id,
  preview: LocalPreview,
): Promise<boolean> {
  const { assetId, maskAssetId, ...selected } = preview
  const { sourceAssetId } = preview
  const ids = { nodeId: newId(), linkId: newId() }
  return editor.edit(graph => {
    const adopted = adoptLocalPreviewNode(graph, nodeId, sourceAssetId, assetId, preview, ids)
    const source = indexOf(adopted).nodes.get(nodeId)
    // An order for another result may still be out, and is paid.
    const task = (source && previewTaskOf(source, sourceAssetId)) ?? null
    const noted = updateNode(adopted, nodeId, node =>
      withData(node, { localImageSelection: JSON.stringify(selected) }),
    )
    return keepLocalEdit(noted, nodeId, task, null)
  })
}

/** The same from the card that shows the result. */
export async function adoptShownPreview(editor: Editor, cardId: Id): Promise<boolean> {
  const card = nodeNow(editor, cardId)
  const sourceId = card ? dataText(card, 'localImageSourceNodeId') : ''
  const assetId = card ? dataText(card, 'localImageSourceAssetId') : ''
  const preview = previewNow(editor, sourceId, assetId)
  if (!preview || preview.assetId !== card?.assetId) {
    throw new Error('请打开局部编辑，查看当前任务或采用已有预览')
  }
  return adoptLocalPreview(editor, sourceId, preview)
}
