import { useStore } from 'zustand'
import { useEditor } from '../../canvas/editor'
import { capabilityProfile } from '../../model/models/capabilities'
import type { ModelEntry } from '../../model/models/catalog'
import { modelSeries } from '../../model/models/series'
import { ErrorLine } from '../../ui/Field'
import { Choice, Missing } from '../Row'
import { useNodeEdit } from '../use-node-edit'
import type { PanelProps } from './panel'

export function MediaModel({
  node,
  model,
  choices,
  isEditable,
}: PanelProps & { choices: ModelEntry[] }) {
  const edit = useNodeEdit(node)
  const { catalog } = useEditor()
  const failure = useStore(catalog.state, ({ error }) => error)
  const isNothingConnected = useStore(catalog.state, ({ models }) => models.length === 0)
  const choose = (modelId: string) => {
    const chosen = choices.find(({ id }) => id === modelId)
    if (!chosen) return
    const { nativeMask, maxLayers } = capabilityProfile(chosen)
    edit(
      {
        modelSeries: modelSeries(chosen) ?? null,
        resolution: chosen.defaultResolution ?? null,
        maskCapable: nativeMask,
        ...(maxLayers !== 99 && { layerMaxImages: null }),
      },
      { modelId },
    )
  }
  const options = choices.map(({ id, label = id }) => ({ value: id, label }))
  return (
    <>
      {options.length > 0 ? (
        <Choice
          label="模型"
          name="选择模型"
          options={options}
          value={model?.id ?? ''}
          minWidth={280}
          disabled={!isEditable}
          onChange={choose}
        />
      ) : isNothingConnected ? (
        <Missing label="模型" tab="providers">
          先连接一个 AI 服务
        </Missing>
      ) : (
        <Missing label="模型">这个系列还没有可用的模型</Missing>
      )}
      {!model && <ErrorLine>{failure}</ErrorLine>}
    </>
  )
}
