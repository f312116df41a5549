import { useEditable, useEditorState, useScene } from '../../canvas/editor'
import type { SceneCard } from '../../canvas/scene'
import { FaultBoundary } from '../../ui/FaultBoundary'
import { Card } from './Card'

export function Cards() {
  const cards = useScene(scene => scene.cards)
  const selection = useEditorState(state => state.selection)
  const isEditable = useEditable()
  return (
    <div>
      {[...cards.values()].map(card => (
        <FaultBoundary key={card.node.id} fallback={<BrokenCard card={card} />}>
          <Card
            card={card}
            isEditable={isEditable}
            isSelected={selection.has(card.node.id)}
            hasActions={selection.size === 1 && selection.has(card.node.id)}
          />
        </FaultBoundary>
      ))}
    </div>
  )
}

/** Keeps the place of a node whose card failed, so that it can still be moved and removed. */
function BrokenCard({ card: { node, width } }: { card: SceneCard }) {
  return (
    <article
      className="card is-ticket"
      data-id={node.id}
      style={{ left: node.x, top: node.y, width }}
    >
      <p className="card-fault">此节点无法显示，内容已保留。</p>
    </article>
  )
}
