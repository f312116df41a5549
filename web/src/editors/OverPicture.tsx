import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { useEditor, useScene } from '../canvas/editor'
import type { Id } from '../model/types'

/** For editors that work where the picture lies: a box over it, in graph units, that goes along with its card. */
export function OverPicture({ nodeId, children }: { nodeId: Id; children: ReactNode }) {
  const { measures } = useEditor()
  const card = useScene(({ boxes }) => boxes.get(nodeId))
  const size = useStore(measures.state, ({ sizes }) => sizes.get(nodeId))
  if (!card) return null
  const { pictureWidth: width = card.width, pictureHeight: height = card.height } = size ?? {}
  return <div style={{ left: card.x, top: card.y, width, height }}>{children}</div>
}
