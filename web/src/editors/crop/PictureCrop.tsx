import { useStore } from 'zustand'
import { cutPart } from '../../canvas/commands/cut-part'
import { type Editor, useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { type Size, sameBox } from '../../model/geometry/box'
import { cropImage } from '../../model/graph/media'
import { cropOf, versionsOf } from '../../model/graph/versions'
import { CanvasLimits } from '../../model/limits'
import type { Box, DataflowNode, Id } from '../../model/types'
import { OverPicture } from '../OverPicture'
import { InlineCrop } from './InlineCrop'

/** Crops one of a card's pictures where it lies. What is a crop already gets another frame on the picture before it. */
export function PictureCrop({ node, assetId }: EditorProps<'crop'>) {
  const editor = useEditor()
  const crop = cropOf(node, assetId)
  const sourceAssetId = crop?.sourceAssetId ?? assetId
  const scale = useStore(editor.viewport.settled, ({ view }) => view.scale)
  return (
    <OverPicture nodeId={node.id}>
      <InlineCrop
        assetId={sourceAssetId}
        before={crop}
        scale={scale}
        onClose={() => editor.close(node.id)}
        onSave={(frame, picture) => saveCrop(editor, node, assetId, sourceAssetId, frame, picture)}
      />
    </OverPicture>
  )
}

/** Puts a crop in the place of what the card shows, as its next version. */
async function saveCrop(
  editor: Editor,
  node: DataflowNode,
  assetId: Id,
  sourceAssetId: Id,
  frame: Box,
  picture: Size,
): Promise<void> {
  const isWhole = sameBox(frame, { x: 0, y: 0, ...picture })
  if (!isWhole && versionsOf(node, assetId).length >= CanvasLimits.imageVersions) {
    throw new Error('这张图像已达到 100 个版本')
  }
  const cropped = isWhole ? sourceAssetId : await cutPart(editor, sourceAssetId, picture, frame)
  // Should the canvas not be saved, it says so itself; the crop is on it.
  await editor.edit(graph => {
    const crop = { ...frame, assetId: cropped, sourceAssetId }
    const changed = cropImage(graph, node.id, assetId, crop)
    if (changed === graph) throw new Error('图片已移除，裁剪结果未能放入画布')
    return changed
  })
}
