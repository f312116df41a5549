import { ChevronDown } from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import { useEditor } from '../../canvas/editor'
import { revealNode } from '../../canvas/view-commands'
import { orderedCount } from '../../model/flow/ordered-count'
import { aspectOptions } from '../../model/media/aspects'
import type { ModelEntry } from '../../model/models/catalog'
import { mediaOfKind } from '../../model/models/series'
import { nodeAspect, nodeQuality, nodeResolution } from '../../model/models/traits'
import { isImageKind } from '../../model/nodes/kinds'
import type { DataflowNode } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { Icon } from '../../ui/Icon'

interface Props {
  node: DataflowNode
  model?: ModelEntry
  children: ReactNode
}

/** What the folded settings say, in few words. */
function summary(node: DataflowNode, quantity: number, model?: ModelEntry): string {
  if (!model) return ''
  const aspect = nodeAspect(node, model)
  const parts = [
    mediaOfKind(node.kind) &&
      aspectOptions.find(({ value }) => value === aspect)?.label.replace(' · ', ' '),
    nodeResolution(node, model),
    nodeQuality(node, model),
    isImageKind(node.kind) && quantity > 1 && `${quantity} 张`,
  ]
  return parts.filter(Boolean).join(' · ')
}

export function Settings({ node, model, children }: Props) {
  const [isOpen, setOpen] = useState(false)
  const id = useId()
  const editor = useEditor()
  const quantity = useGraph(editor.session, graph => orderedCount(graph, node))
  const toggle = () => {
    // The button that runs the node must not end up below a bar.
    if (!isOpen) revealNode(editor, node.id, { grows: true })
    setOpen(!isOpen)
  }
  return (
    <>
      <button
        type="button"
        className="ticket-more"
        aria-expanded={isOpen}
        aria-controls={id}
        onClick={toggle}
      >
        <Icon of={ChevronDown} />
        参数与高级设置
        {!isOpen && <span className="num clip">{summary(node, quantity, model)}</span>}
      </button>
      {isOpen && <div id={id}>{children}</div>}
    </>
  )
}
