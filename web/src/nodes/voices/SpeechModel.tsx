import { useStore } from 'zustand'
import { changeNode } from '../../canvas/commands/cards'
import { useEditor } from '../../canvas/editor'
import { serviceModelId } from '../../model/models/services'
import type { DataflowNode } from '../../model/types'
import { Choice } from '../Row'

const nothingOffered = [{ value: '', label: '请在模型设置中启用', disabled: true }]

export function SpeechModel({ node, isEditable }: { node: DataflowNode; isEditable: boolean }) {
  const editor = useEditor()
  const { catalog } = editor
  const known = useStore(catalog.state)
  const { modelIds = [], models = [] } = known.assistantModels.speech ?? {}
  const options = modelIds.map(value => ({
    value,
    label: models.find(({ id }) => id === value)?.label ?? value,
  }))
  return (
    <Choice
      label="语音模型"
      options={options.length > 0 ? options : nothingOffered}
      value={serviceModelId(known, 'speech', node.modelId) ?? ''}
      minWidth={280}
      disabled={!isEditable}
      onChange={modelId => changeNode(editor, node.id, item => ({ ...item, modelId }))}
    />
  )
}
