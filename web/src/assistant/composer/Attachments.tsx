import { X } from 'lucide-react'
import { focusNodes } from '../../canvas/view-commands'
import { indexOf } from '../../model/flow/graph-index'
import { nodeTitle } from '../../model/models/choices'
import type { Id } from '../../model/types'
import { Icon } from '../../ui/Icon'
import { removeReference, showOnTop } from '../references'
import { useAssistant, useAssistantState } from '../state'
import { useCatalog } from '../use-catalog'
import { useMarked, useReferences } from '../use-references'

/** What goes with the next message beside its words. */
export function Attachments() {
  const assistant = useAssistant()
  const { editor, state } = assistant
  const draft = useAssistantState(now => now.draft)
  const chosen = useAssistantState(now => now.chosenModels)
  const { images, references } = useReferences(draft)
  const marked = useMarked()
  const { models, modelDefaults, assistantModels } = useCatalog()
  const { nodes } = indexOf(editor.session.state.getState().graph)

  const chatModel = assistantModels.chat?.models.find(({ id }) => id === chosen.chat)
  // The marked picture stands with its marks.
  const attached = images
    .map((image, at) => ({ ...image, number: at + 1 }))
    .filter(({ assetId }) => assetId !== marked?.assetId)
  const withImages = new Set(images.map(({ nodeId }) => nodeId))
  const others = (references.selectedNodeIds ?? []).filter(
    id => !withImages.has(id) && id !== marked?.nodeId,
  )
  const find = (nodeId: Id, assetId?: Id) => {
    if (assetId) showOnTop(assistant, nodeId, assetId)
    focusNodes(editor, [nodeId])
  }
  if (!chatModel && attached.length === 0 && others.length === 0) return null
  return (
    <ul className="assistant-chips" aria-label="本次引用">
      {chatModel && (
        <li className="assistant-chip">
          @{chatModel.label}
          <button
            type="button"
            aria-label={`移除本次模型 ${chatModel.label}`}
            onClick={() => state.setState({ chosenModels: { ...chosen, chat: undefined } })}
          >
            <Icon of={X} />
          </button>
        </li>
      )}
      {attached.map(({ assetId, nodeId, number }) => (
        <li key={assetId} className="assistant-picture">
          <button
            type="button"
            aria-label={`定位参考图 ${number}`}
            title={[`图 ${number}`, nodes.get(nodeId)?.title].filter(Boolean).join(' · ')}
            onClick={() => find(nodeId, assetId)}
          >
            <img src={editor.assetUrl(assetId, { width: 128 })} alt="" draggable={false} />
            <span className="num">{number}</span>
          </button>
          <button
            type="button"
            className="assistant-remove"
            data-removes=""
            aria-label={`移除引用 ${number}`}
            onClick={() => removeReference(assistant, nodeId)}
          >
            <Icon of={X} />
          </button>
        </li>
      ))}
      {others.map(id => {
        const node = nodes.get(id)
        const title = node ? nodeTitle(node, models, modelDefaults) : ''
        return (
          <li key={id} className="assistant-chip">
            <button type="button" className="clip" title="定位" onClick={() => find(id)}>
              {title}
            </button>
            <button
              type="button"
              data-removes=""
              aria-label={`移除引用 ${title}`}
              onClick={() => removeReference(assistant, id)}
            >
              <Icon of={X} />
            </button>
          </li>
        )
      })}
    </ul>
  )
}
