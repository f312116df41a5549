import { openExpansion } from '../../canvas/commands/expand'
import { useEditor, useScene } from '../../canvas/editor'
import { inputAssets, shownAssets } from '../../model/flow/values'
import { hasUnfinishedJob } from '../../model/nodes/run-state'
import type { Id } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { Button } from '../../ui/Button'
import type { CardProps } from '../card'
import { Face } from '../Face'
import { Picture, useIsNear } from '../Picture'
import { ImageCard } from './ImageCard'
import { usePictureSize } from './picture-size'
import { expansionTitle } from './status'

/** A picture that is enlarged: the result, or the source as long as there is none. */
export function ExpandCard(props: CardProps) {
  const { node } = props
  const { session } = useEditor()
  const hasResult = useGraph(session, graph => shownAssets(graph, node).length > 0)
  const source = useGraph(session, graph => inputAssets(graph, node.id, 'source')[0])
  if (hasResult || hasUnfinishedJob(node) || !source) return <ImageCard {...props} />
  return <Source {...props} assetId={source} />
}

function Source({ node, isEditable, assetId }: CardProps & { assetId: Id }) {
  const editor = useEditor()
  const width = useScene(({ cards }) => cards.get(node.id)?.width ?? node.width)
  const size = usePictureSize(node, assetId, false, useIsNear({ ...node, width }))
  const height = size ? (width * size.height) / size.width : (width * 9) / 16
  const open = isEditable ? () => openExpansion(editor, node.id) : undefined
  return (
    <figure className="print">
      <Face node={node} height={height} onDoubleClick={open}>
        <Picture
          assetId={assetId}
          box={{ x: node.x, y: node.y, width, height }}
          source={size}
          alt={expansionTitle(node)}
        />
        <span className="print-tag">{expansionTitle(node)}</span>
      </Face>
      <figcaption className="caption">
        {size && (
          <span className="muted num">
            {size.width} × {size.height}
          </span>
        )}
        {open && <Button onClick={open}>调整范围</Button>}
      </figcaption>
    </figure>
  )
}
