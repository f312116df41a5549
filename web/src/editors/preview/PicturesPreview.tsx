import { useState } from 'react'
import { showPicture } from '../../canvas/commands/cards'
import { useEditable, useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { activeIndexIn, shownAssets } from '../../model/flow/values'
import type { Id } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { ImagePreview } from './ImagePreview'

/** The pictures of a card over the whole window: two side by side in one place, more one after the other. */
export function PicturesPreview({ node }: EditorProps<'pictures'>) {
  const editor = useEditor()
  const isEditable = useEditable()
  const pictures = useGraph(editor.session, graph => shownAssets(graph, node))
  const [at, setAt] = useState(() => activeIndexIn(node, pictures))
  const close = () => editor.close(node.id)
  const addresses = (assetId: Id) => ({
    url: editor.assetUrl(assetId),
    thumbnail: editor.assetUrl(assetId, { width: 512 }),
  })
  const count = pictures.length
  if (count === 0) return null
  if (count === 2) {
    const [picture, compared] = pictures.map(addresses)
    return <ImagePreview picture={picture} compared={compared} onClose={close} />
  }
  const step = (by: 1 | -1) => {
    const next = (at + by + count) % count
    setAt(next)
    if (isEditable) showPicture(editor, node.id, next)
  }
  return (
    <ImagePreview
      picture={addresses(pictures[at] ?? pictures[0])}
      place={count > 1 ? { index: at, count, step } : undefined}
      onClose={close}
    />
  )
}
