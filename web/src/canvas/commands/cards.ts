import { portValue, shownAssets } from '../../model/flow/values'
import { filmRoom, pictureRoom } from '../../model/geometry/cards'
import { clearPlace } from '../../model/geometry/free-spot'
import { createAssetNode, moveClear, openToolNode, type ToolKind } from '../../model/graph/create'
import { markStale, updateNode } from '../../model/graph/edit'
import { applyAudioEdit } from '../../model/graph/media'
import { splitImage } from '../../model/graph/stacks'
import { newId } from '../../model/new-id'
import type { AudioEdit, DataflowNode, Id, Point } from '../../model/types'
import type { EditOptions } from '../../store/session'
import type { Editor } from '../editor'
import { revealNode } from '../view-commands'
import { openSourceEditor } from './source-editors'

/** Changes a node; what works with its outputs, or with one of them, is out of date from then on. */
export function changeNode(
  editor: Editor,
  nodeId: Id,
  change: (node: DataflowNode) => DataflowNode,
  portId?: string,
  options?: EditOptions,
): Promise<boolean> {
  return editor.edit(graph => {
    const changed = updateNode(graph, nodeId, change)
    return changed === graph ? graph : markStale(changed, nodeId, portId)
  }, options)
}

/** Puts another picture of a card on top. */
export function showPicture(editor: Editor, nodeId: Id, activeIndex: number): void {
  changeNode(editor, nodeId, node => ({ ...node, activeIndex }))
}

/** Puts another film or sound of a card on top. What was written down or taken out belongs to the one before. */
export function showMedium(editor: Editor, node: DataflowNode, activeIndex: number): void {
  const own = { transcript: undefined, frameAssetId: undefined }
  changeNode(editor, node.id, item => ({ ...item, activeIndex, ...own }))
  if (node.transcript) editor.notify('转写属于之前的声音，已移除，可撤销恢复')
}

/**
 * Puts a frame of `filmId`, or a clip taken from a node's media, on a card beside it. Gives what went wrong; empty when
 * nothing did.
 */
export async function addExtracted(
  editor: Editor,
  nodeId: Id,
  portId: 'frame' | 'output',
  assetId: Id,
  filmId?: Id,
): Promise<string> {
  const failure = '未能创建展示节点'
  const ids = { nodeId: newId(), linkId: newId() }
  const box = editor.scene.getState().boxes.get(nodeId)
  if (!box) return failure
  const isFrame = portId === 'frame'
  const wanted = { x: box.x + box.width + 120, y: box.y, ...(isFrame ? pictureRoom : filmRoom) }
  const measures = editor.measures.state.getState()
  const [type, title] = isFrame ? ['image/png', '提取的帧'] : ['video/mp4', '截取片段']
  const storing = editor.edit(graph => {
    const from = { nodeId, portId }
    const at = clearPlace(graph, wanted, measures)
    const added = createAssetNode(graph, from, at, ids, assetId, type, title)
    if (added === graph) return graph
    // Another film may lie on top by now.
    const isOnTop = portValue(graph, nodeId, 'output').assetIds[0] === filmId
    const kept =
      isFrame && isOnTop
        ? updateNode(added, nodeId, node => ({ ...node, frameAssetId: assetId }))
        : added
    return markStale(kept, nodeId)
  })
  if (!editor.scene.getState().cards.has(ids.nodeId)) return failure
  revealNode(editor, ids.nodeId, { beside: nodeId })
  return (await storing) ? '' : '画布尚未保存'
}

/** Stores the edit of a node's sound there, or in a copy beside it. */
export async function saveAudio(
  editor: Editor,
  nodeId: Id,
  edit: AudioEdit,
  copyId?: Id,
): Promise<boolean> {
  const isStored = await editor.edit(graph => {
    const edited = applyAudioEdit(graph, nodeId, edit, copyId)
    const isNew = copyId !== undefined && edited.nodes.length > graph.nodes.length
    return isNew ? moveClear(edited, copyId, editor.measures.state.getState()) : edited
  })
  const done = copyId ? '已另存为音频节点' : '音频编辑已应用'
  if (isStored) editor.notify(done, { isSuccess: true })
  return isStored
}

/** Shows the mask or prompt node of the picture on a card, making it where there is none yet. */
export function openTool(editor: Editor, nodeId: Id, kind: ToolKind): boolean {
  if (!editor.isEditable()) return false
  const { graph } = editor.session.state.getState()
  const ids = { nodeId: newId(), linkId: newId() }
  const opened = openToolNode(graph, nodeId, kind, ids, editor.measures.state.getState())
  if (!opened) {
    editor.notify('无法连接工具，请检查原图和画布容量')
    return false
  }
  editor.edit(() =>
    updateNode(opened.graph, opened.nodeId, node => ({ ...node, collapsed: false })),
  )
  editor.select([opened.nodeId])
  if (kind === 'mask-editor') openSourceEditor(editor, opened.nodeId, 'mask')
  else revealNode(editor, opened.nodeId)
  return true
}

/** Gives one picture of a stack a card of its own. */
export function takeOffStack(editor: Editor, nodeId: Id, assetId: Id, at: Point): void {
  const id = newId()
  editor.edit(graph => {
    const node = graph.nodes.find(item => item.id === nodeId)
    const index = node ? shownAssets(graph, node).indexOf(assetId) : -1
    return splitImage(graph, nodeId, id, index, at)
  })
  const { graph } = editor.session.state.getState()
  if (!graph.nodes.some(node => node.id === id)) return
  const { open } = editor.state.getState()
  editor.select([id])
  const rest = graph.nodes.find(node => node.id === nodeId)
  // The next one is within reach, too.
  if (open?.id === nodeId && rest && shownAssets(graph, rest).length > 1) editor.open(open)
}
