import { changeNode } from '../../canvas/commands/cards'
import { uploadFile } from '../../canvas/commands/upload'
import type { Editor } from '../../canvas/editor'
import type { Size } from '../../model/geometry/box'
import type { DataflowNode, Id, NodeSelection } from '../../model/types'
import { type Mask, selectedBox } from '../../pixels/mask'
import { workOnPicture } from '../../runs/picture-work'
import { type MaskWork, publishedOf } from './selections'

async function uploadMask(editor: Editor, mask: Mask, size: Size): Promise<Id> {
  const png = await workOnPicture('exportMask', [mask, size]).catch(() => {
    throw new Error('选区导出失败')
  })
  const file = new File([png], 'mask.png', { type: 'image/png' })
  return (await uploadFile(editor, file)).assetId
}

/**
 * Makes the selections what the node gives on, each as a mask as large as its picture. One that was not drawn on keeps
 * its mask, one without a pixel is left out. True when the canvas is stored with them.
 */
export async function publish(
  editor: Editor,
  node: DataflowNode,
  source: Size & { id: Id },
  { active, selections }: MaskWork,
): Promise<boolean> {
  const published = publishedOf(node, source.id)
  const { id: sourceAssetId, width, height } = source
  const records: NodeSelection[] = []
  for (const { id, name, mask } of selections) {
    const kept = published.find(record => record.id === id)
    if (!mask && kept) records.push(kept)
    if (!mask || !selectedBox(mask)) continue
    const assetId = await uploadMask(editor, mask, source)
    records.push({ id, name, assetId, sourceAssetId, width, height })
  }
  if (records.length === 0) throw new Error('请先制作至少一个非空选区')
  const main = records.find(({ id }) => id === active) ?? records[0]
  return changeNode(editor, node.id, item => ({
    ...item,
    selections: records,
    publishedSelectionId: main.id,
    outputRevision: (item.outputRevision ?? 0) + 1,
    status: 'ready',
  }))
}
