import { type LeftEdit, leftEdit } from '../../model/edits/drafts'
import { indexOf } from '../../model/flow/graph-index'
import type { Size } from '../../model/geometry/box'
import { pictureRoom } from '../../model/geometry/cards'
import { placeBeside } from '../../model/geometry/free-spot'
import { createAssetNode } from '../../model/graph/create'
import { updateNode } from '../../model/graph/edit'
import { applyLayerStack } from '../../model/graph/local-previews'
import { newId } from '../../model/new-id'
import { dataText, withData } from '../../model/nodes/node-data'
import type { DataflowNode, Id, ImageLayerStack } from '../../model/types'
import type { Editor } from '../editor'
import { focusNodes, revealNode } from '../view-commands'

/** The card and picture that an edit is about; a result that is only shown is edited through its source. */
function editedPicture({ session }: Editor, nodeId: Id, assetId: Id) {
  const { nodes } = indexOf(session.state.getState().graph)
  const card = nodes.get(nodeId)
  if (card?.data?.localImagePendingAdoption !== true) return { node: card, assetId }
  return {
    node: nodes.get(dataText(card, 'localImageSourceNodeId')),
    assetId: dataText(card, 'localImageSourceAssetId'),
  }
}

/** Opens the workbench for the picture on a card. */
export function openWorkbench(
  editor: Editor,
  nodeId: Id,
  pictureId: Id,
  mode: 'erase' | 'layers',
): void {
  if (!editor.isEditable()) return
  const { node, assetId } = editedPicture(editor, nodeId, pictureId)
  if (node) editor.open({ what: 'workbench', id: node.id, assetId, mode, isPreview: false })
  else editor.notify('原图节点已移除')
}

/** Opens the workbench where an earlier edit was left. */
export function openLeftEdit(editor: Editor, nodeId: Id, pictureId: Id): void {
  if (!editor.isEditable()) return
  const { node, assetId } = editedPicture(editor, nodeId, pictureId)
  const left: LeftEdit = (node && leftEdit(node, assetId)) ?? { mode: 'erase', isPreview: true }
  if (node) editor.open({ what: 'workbench', id: node.id, assetId, ...left })
  else editor.notify('原图节点已移除')
}

export function keepLayers(
  { session }: Editor,
  nodeId: Id,
  imageLayerStack: ImageLayerStack,
): Promise<boolean> {
  return session.edit(graph => updateNode(graph, nodeId, node => ({ ...node, imageLayerStack })), {
    record: false,
  })
}

/** Puts what was made of a node's picture on a card beside it. With that a cut-out that was only shown is done with. */
export async function adoptImage(
  editor: Editor,
  nodeId: Id,
  assetId: Id,
  { width, height }: Size,
  title: string,
  used?: 'imageWorkbenchPreview',
): Promise<boolean> {
  const ids = { nodeId: newId(), linkId: newId() }
  const measures = editor.measures.state.getState()
  const isStored = await editor.edit(graph => {
    const source = indexOf(graph).nodes.get(nodeId)
    if (!source) throw new Error('无法采用图像结果')
    const at = placeBeside(graph, source, pictureRoom, measures)
    const from = { nodeId, portId: 'output' }
    const added = createAssetNode(graph, from, at, ids, assetId, 'image/png', title)
    if (added === graph) throw new Error('无法采用图像结果')
    const sized = updateNode(added, ids.nodeId, node =>
      withData(node, { sourceWidth: width, sourceHeight: height }),
    )
    return used ? updateNode(sized, nodeId, node => ({ ...node, [used]: undefined })) : sized
  })
  if (isStored) revealNode(editor, ids.nodeId)
  return isStored
}

/** Gives every layer of a picture a card of its own. */
export async function spreadLayers(
  editor: Editor,
  nodeId: Id,
  { items, width, height }: ImageLayerStack,
): Promise<boolean> {
  const layers = items.toSorted((a, b) => a.order - b.order)
  const nodeIds = layers.map(newId)
  const groupId = newId()
  const isStored = await editor.edit(graph => {
    const size = { width, height }
    const measures = editor.measures.state.getState()
    const spread = applyLayerStack(graph, nodeId, layers, nodeIds, groupId, size, measures)
    return updateNode(spread, nodeId, node => withData(node, { layerGroupId: groupId }))
  })
  if (isStored) focusNodes(editor, nodeIds)
  return isStored
}

/** The cards of the layers that a node's picture was taken apart into; empty when they are gone. */
export function layerCards({ session }: Editor, node: DataflowNode): readonly Id[] {
  const groupId = dataText(node, 'layerGroupId')
  const { groups = [] } = session.state.getState().graph
  return groups.find(({ id }) => id === groupId)?.memberIds ?? []
}
