import { useSession } from '../../store/use-session'
import { useEditable, useEditor, useScene } from '../editor'
import { Card } from './Card'

export function Cards() {
  const { session } = useEditor()
  const cards = useScene(scene => scene.cards)
  const selection = useSession(session, state => state.selection)
  const isEditable = useEditable()
  return (
    <div>
      {[...cards.values()].map(card => (
        <Card
          key={card.node.id}
          card={card}
          isEditable={isEditable}
          isSelected={selection.has(card.node.id)}
          hasActions={selection.size < 2}
        />
      ))}
    </div>
  )
}
