import { ChevronDown } from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import { useEditor } from '../../canvas/editor'
import { revealNode } from '../../canvas/view-commands'
import { filmQuality } from '../../model/flow/film-quality'
import { orderedCount } from '../../model/flow/ordered-count'
import { aspectOptions } from '../../model/media/aspects'
import type { ModelEntry } from '../../model/models/catalog'
import { mediaOfKind } from '../../model/models/series'
import { nodeAspect, nodeResolution, offeredAspects } from '../../model/models/traits'
import type { Dataflow, DataflowNode } from '../../model/types'
import { followsFrame } from '../../runs/check-node'
import { useGraph } from '../../store/use-session'
import { Icon } from '../../ui/Icon'

interface Props {
  node: DataflowNode
  model?: ModelEntry
  children: ReactNode
}

/** “16:9 竖版”; nothing where there is no choice. */
function shapeName(graph: Dataflow, node: DataflowNode, model: ModelEntry): string {
  if (offeredAspects(model).length < 2 || followsFrame(graph, node, model)) return ''
  const aspect = nodeAspect(node, model)
  return aspectOptions.find(({ value }) => value === aspect)?.label.replace(' · ', ' ') ?? ''
}

/** What the folded settings say, in few words. */
function summary(graph: Dataflow, node: DataflowNode, model?: ModelEntry): string {
  if (!model) return ''
  const quantity = orderedCount(graph, node)
  const parts = [
    mediaOfKind(node.kind) && shapeName(graph, node, model),
    nodeResolution(node, model),
    mediaOfKind(node.kind) === 'video' && filmQuality(graph, node, model),
    quantity > 1 && `${quantity} 张`,
  ]
  return parts.filter(Boolean).join(' · ')
}

export function Settings({ node, model, children }: Props) {
  const [isOpen, setOpen] = useState(false)
  const id = useId()
  const editor = useEditor()
  const words = useGraph(editor.session, graph => summary(graph, node, model))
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
        {!isOpen && <span className="num clip">{words}</span>}
      </button>
      {isOpen && <div id={id}>{children}</div>}
    </>
  )
}
