import { useStore } from 'zustand'
import { changeNode } from '../canvas/commands/cards'
import { useEditor } from '../canvas/editor'
import { serviceModelId } from '../model/models/services'
import type { DataflowNode } from '../model/types'
import { Choice } from './Row'

/** The model that answers; without a choice of its own a node follows the default. */
export function ChatModel({ node, isEditable }: { node: DataflowNode; isEditable: boolean }) {
  const editor = useEditor()
  const { catalog } = editor
  const known = useStore(catalog.state)
  const models = known.assistantModels.chat?.models ?? []
  const labelOf = (id?: string) => models.find(model => model.id === id)?.label
  const standard = labelOf(serviceModelId(known, 'chat'))
  const own = node.modelId ?? ''
  const isGone = own !== '' && labelOf(own) === undefined
  return (
    <Choice
      label="AI 模型"
      options={[
        { value: '', label: standard ? `默认 · ${standard}` : '默认模型' },
        ...(isGone ? [{ value: own, label: `${own}（不可用）`, disabled: true }] : []),
        ...models.map(({ id, label }) => ({ value: id, label })),
      ]}
      value={own}
      minWidth={280}
      disabled={!isEditable}
      onChange={modelId =>
        changeNode(editor, node.id, item => ({ ...item, modelId: modelId || undefined }))
      }
    />
  )
}
