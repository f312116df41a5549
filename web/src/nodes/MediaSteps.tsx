import { ChevronLeft, ChevronRight } from 'lucide-react'
import { showMedium } from '../canvas/commands/cards'
import { useEditor } from '../canvas/editor'
import { activeIndexIn, shownAssets } from '../model/flow/values'
import type { DataflowNode } from '../model/types'
import { useGraph } from '../store/use-session'
import { IconButton } from '../ui/Button'

/** Leads to the other films or sounds on a card, where there are any. */
export function MediaSteps({ node }: { node: DataflowNode }) {
  const editor = useEditor()
  const shown = useGraph(editor.session, graph => shownAssets(graph, node))
  const { length } = shown
  if (length < 2) return null
  const at = activeIndexIn(node, shown)
  const step = (by: number) => showMedium(editor, node, (at + by + length) % length)
  return (
    <>
      <IconButton icon={ChevronLeft} label="上一个" onClick={() => step(-1)} />
      <span className="num">
        {at + 1} / {length}
      </span>
      <IconButton icon={ChevronRight} label="下一个" onClick={() => step(1)} />
    </>
  )
}
