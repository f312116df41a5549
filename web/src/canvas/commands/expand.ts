import { readExpandLayout, targetSize } from '../../model/edits/expand-layout'
import { taskModel } from '../../model/edits/tasks'
import { indexOf } from '../../model/flow/graph-index'
import type { Size } from '../../model/geometry/box'
import { forgetEdit } from '../../model/graph/edit-results'
import { createExpandNode, expandSource, isUntouchedExpansion } from '../../model/graph/expansions'
import { removeItems } from '../../model/graph/remove'
import { clamp } from '../../model/limits'
import type { ModelEntry } from '../../model/models/catalog'
import { newId } from '../../model/new-id'
import { defaultFeather } from '../../model/nodes/local-edit'
import type { Id, View } from '../../model/types'
import type { Editor } from '../editor'
import { freeStage, revealNode } from '../view-commands'
import { letGo } from './let-go'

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
  viewport.move({
    x: freeStage(editor).width * 0.6 - (box.x + box.width / 2) * scale,
    y: 64 - box.y * scale,
    scale,
  })
}

/** Opens the frame of an expand node that has no picture yet. What it has ordered is let go of. */
export async function openExpansion(editor: Editor, nodeId: Id): Promise<void> {
  if (!editor.isEditable()) return
  if (!(await letGo(editor, nodeId, graph => forgetEdit(graph, nodeId)))) return
  editor.select([nodeId])
  editor.open({ what: 'expand', id: nodeId })
}

/** Leaves the frame. A node that was made for it and never used goes, and the view from before comes back. */
export function closeExpansion(editor: Editor, nodeId: Id, viewBefore?: View): void {
  const { session, viewport } = editor
  const { graph } = session.state.getState()
  const node = indexOf(graph).nodes.get(nodeId)
  editor.close(nodeId)
  if (viewBefore && node && isUntouchedExpansion(node)) {
    const source = expandSource(graph, nodeId)
    editor.edit(now => removeItems(now, [nodeId]), { record: false })
    if (source) editor.select([source.from.nodeId])
    viewport.move(viewBefore)
  }
  viewport.stage?.focus()
}

/**
 * Orders what the frame of a node shows around this picture. The node waits for it, and the frame closes. Rejects with a
 * text for the user.
 */
export async function orderExpansion(
  editor: Editor,
  nodeId: Id,
  assetId: Id,
  picture: Size,
  model: ModelEntry,
  resolution: string,
): Promise<void> {
  const { session, edits } = editor
  const canvasId = await session.ensureCanvas()
  if (!canvasId) throw new Error('请先保存画布')
  const node = indexOf(session.state.getState().graph).nodes.get(nodeId)
  if (!node) throw new Error('节点已移除')
  const layout = readExpandLayout(node)
  const { width, height } = targetSize(picture, layout.margins)
  const isStored = await edits.start(nodeId, {
    mode: 'expand',
    requestId: newId(),
    canvasId,
    assetId,
    targetWidth: width,
    targetHeight: height,
    layout,
    featherPercent: defaultFeather,
    description: '',
    startedAt: Date.now(),
    model: taskModel(model, resolution),
  })
  if (!isStored) throw new Error('扩图任务尚未保存，请重试')
  editor.close(nodeId)
  revealNode(editor, nodeId)
}
