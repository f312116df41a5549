import { useEditor } from '../../canvas/editor'
import {
  nodeAspect,
  nodeResolution,
  offeredAspects,
  takesVideoModes,
} from '../../model/models/traits'
import { dataText } from '../../model/nodes/node-data'
import { followsFrame, videoModeOf } from '../../runs/check-node'
import { useGraph } from '../../store/use-session'
import { Choice } from '../Row'
import { useNodeEdit } from '../use-node-edit'
import type { PanelProps } from './panel'

const qualities = ['768P', '2K'].map(value => ({ value, label: value }))
const modes = [
  { value: 'frames', label: '首尾帧' },
  { value: 'references', label: '多模态参考' },
]

export function VideoSettings({ node, model, isEditable }: PanelProps) {
  const edit = useNodeEdit(node)
  const { session } = useEditor()
  const isFramed = useGraph(session, graph => !!model && followsFrame(graph, node, model))
  if (!model) return <p className="ticket-hint">请先配置模型</p>
  const hasModes = takesVideoModes(model)
  const mode = videoModeOf(node)
  const disabled = !isEditable
  const shapes = offeredAspects(model)
  return (
    <>
      {shapes.length > 1 && !isFramed && (
        <Choice
          label="比例"
          name="视频比例"
          options={shapes}
          value={nodeAspect(node, model)}
          minWidth={280}
          disabled={disabled}
          onChange={aspectRatio => edit({ aspectRatio })}
        />
      )}
      <Choice
        label="时长/分辨率"
        options={(model.resolutions ?? []).map(value => ({ value, label: value }))}
        value={nodeResolution(node, model)}
        disabled={disabled}
        onChange={resolution => edit({ resolution })}
      />
      {hasModes && (
        <>
          <Choice
            label="画质"
            name="视频画质"
            options={qualities}
            value={dataText(node, 'videoQuality') || '768P'}
            disabled={disabled}
            onChange={videoQuality => edit({ videoQuality })}
          />
          <Choice
            label="输入方式"
            name="视频输入方式"
            options={modes}
            value={mode}
            disabled={disabled}
            onChange={videoInputMode => edit({ videoInputMode })}
          />
        </>
      )}
      <p className="ticket-hint">{explanation()}</p>
    </>
  )

  function explanation(): string {
    if (hasModes) {
      if (mode === 'references') return '多模态参考可接入多张图片和最多 3 个视频。'
      const frames = isFramed ? '比例与首帧相同' : '连接首帧和尾帧端口'
      return `${frames}；接入参考图或视频前，切换到多模态参考。`
    }
    if (model?.lastFrameMode) return `接入尾帧后按 ${model.lastFrameMode} 模式生成，单价更高。`
    return model?.videoV1VideoReferenceField ? '可接入 1 个参考视频。' : '当前模型不支持参考视频。'
  }
}
