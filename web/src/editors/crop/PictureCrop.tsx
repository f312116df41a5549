import { useStore } from 'zustand'
import { uploadFile } from '../../canvas/commands/upload'
import { type Editor, useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { replaceImage } from '../../model/graph/media'
import { versionsOf } from '../../model/graph/versions'
import { CanvasLimits } from '../../model/limits'
import type { DataflowNode, Id } from '../../model/types'
import { OverPicture } from '../OverPicture'
import { InlineCrop } from './InlineCrop'

/** Crops one of a card's pictures where it lies. */
export function PictureCrop({ node, assetId }: EditorProps<'crop'>) {
  const editor = useEditor()
  const scale = useStore(editor.viewport.settled, ({ view }) => view.scale)
  return (
    <OverPicture nodeId={node.id}>
      <InlineCrop
        url={editor.assetUrl(assetId)}
        scale={scale}
        onClose={() => editor.close(node.id)}
        onSave={file => saveCrop(editor, node, assetId, file)}
      />
    </OverPicture>
  )
}

/** Puts a crop in the place of the picture it was made of, as its next version. */
async function saveCrop(
  editor: Editor,
  node: DataflowNode,
  assetId: Id,
  file: File,
): Promise<void> {
  if (versionsOf(node, assetId).length >= CanvasLimits.imageVersions) {
    throw new Error('这张图像已达到 100 个版本')
  }
  const { assetId: cropped, width = 0, height = 0 } = await uploadFile(editor, file)
  if (width && height) editor.measures.setPicture(cropped, { width, height })
  // Should the canvas not be saved, it says so itself; the crop is on it.
  await editor.edit(graph => {
    const changed = replaceImage(graph, node.id, assetId, cropped, { width, height })
    if (changed === graph) throw new Error('图片已移除，裁剪结果未能放入画布')
    return changed
  })
}
