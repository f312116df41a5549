import { useEffect } from 'react'
import { useStore } from 'zustand'
import { useEditor } from '../../canvas/editor'
import type { Size } from '../../model/geometry/box'
import { isPictureSize } from '../../model/nodes/kinds'
import { dataNumber } from '../../model/nodes/node-data'
import type { DataflowNode, Id } from '../../model/types'
import { measurePicture } from '../../runs/draw'

function storedSize(node: DataflowNode): Size | undefined {
  const width = dataNumber(node, 'sourceWidth') ?? 0
  const height = dataNumber(node, 'sourceHeight') ?? 0
  return isPictureSize(width, height) ? { width, height } : undefined
}

/**
 * The size in pixels of a picture that a card shows. Thumbnails do not tell it, so the picture itself is asked
 * once where the node does not know; its pixels are never decoded for that.
 */
export function usePictureSize(
  node: DataflowNode,
  assetId: Id | undefined,
  isOnlyOne: boolean,
  isWanted: boolean,
): Size | undefined {
  const editor = useEditor()
  const loaded = useStore(editor.measures.state, ({ pictures }) => pictures.get(assetId ?? ''))
  const known = loaded ?? (isOnlyOne ? storedSize(node) : undefined)
  const mustAsk = isWanted && !known

  useEffect(() => {
    if (!mustAsk || !assetId) return
    measurePicture(editor.assetUrl(assetId)).then(size => {
      if (size) editor.measures.setPicture(assetId, size)
    })
  }, [editor, assetId, mustAsk])
  return known
}
