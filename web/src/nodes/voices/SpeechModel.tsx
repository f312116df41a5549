import { useStore } from 'zustand'
import { changeNode } from '../../canvas/commands/cards'
import { useEditor } from '../../canvas/editor'
import { serviceModelId } from '../../model/models/services'
import type { DataflowNode } from '../../model/types'
import { Choice, Missing } from '../Row'

export function SpeechModel({ node, isEditable }: { node: DataflowNode; isEditable: boolean }) {
  const editor = useEditor()
  const { catalog } = editor
  const known = useStore(catalog.state)
  const { modelIds = [], models = [], refusal } = known.assistantModels.speech ?? {}
  const options = modelIds.map(value => ({
    value,
    label: models.find(({ id }) => id === value)?.label ?? value,
  }))
  if (options.length === 0) {
    return (
      <Missing label="语音模型" tab={refusal ? 'providers' : 'models'}>
        {refusal ?? '请在“模型与服务”中启用'}
      </Missing>
    )
  }
  return (
    <Choice
      label="语音模型"
      options={options}
      value={serviceModelId(known, 'speech', node.modelId) ?? ''}
      minWidth={280}
      disabled={!isEditable}
      onChange={modelId => changeNode(editor, node.id, item => ({ ...item, modelId }))}
    />
  )
}
