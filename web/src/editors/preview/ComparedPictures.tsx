import { useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import type { ComparedPicture } from '../../model/assistant/crops'
import { CompareViewer } from '../../ui/CompareViewer'

/** Two pictures of this canvas over the whole window. */
export function ComparedPictures({ node, source, result }: EditorProps<'compared'>) {
  const editor = useEditor()
  const image = ({ assetId, label, width = 0, height = 0 }: ComparedPicture) => ({
    id: assetId,
    assetId,
    label,
    src: editor.assetUrl(assetId),
    width,
    height,
  })
  return (
    <CompareViewer
      source={image(source)}
      result={image(result)}
      onClose={() => editor.close(node.id)}
    />
  )
}
