import { RotateCcw } from 'lucide-react'
import { useState } from 'react'
import { messageOf } from '../../api/request'
import { changeNode } from '../../canvas/commands/cards'
import { useEditor } from '../../canvas/editor'
import { useElapsed } from '../../canvas/use-progress'
import {
  choosePreset,
  type ExpandLayout,
  expandPresets,
  isExpanded,
  targetSize,
} from '../../model/edits/expand-layout'
import type { Size } from '../../model/geometry/box'
import { maxPixels } from '../../model/limits'
import type { ModelEntry } from '../../model/models/catalog'
import { classifyImageSeries, imageSeriesName } from '../../model/models/series'
import type { DataflowNode } from '../../model/types'
import { describeProgress } from '../../runs/progress'
import { useSession } from '../../store/use-session'
import { Button, IconButton } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Select } from '../../ui/Select'
import { Order } from '../room/Order'
import type { Expansion } from './use-expansion'

const free = 'free'
const presetOptions = [
  { value: free, label: '自由' },
  ...expandPresets.map(({ value, label, group }) => ({ value, label, group })),
]

const seriesOf = (model: ModelEntry) => model.series || classifyImageSeries(model) || model.id

interface Props {
  node: DataflowNode
  picture: Size
  layout: ExpandLayout
  expansion: Expansion
  onLayout: (layout: ExpandLayout) => void
  onReset: () => void
  onClose: () => void
}

/** What is ordered for the frame, and how the order goes. */
export function ExpandOrder(props: Props) {
  const { node, picture, layout, expansion, onLayout, onReset, onClose } = props
  const { phase, error, task, model, start, stop, adjust } = expansion
  const [presetError, setPresetError] = useState('')
  const { width, height } = targetSize(picture, layout.margins)
  const preset = presetOptions.find(({ value }) => value === layout.preset) ?? presetOptions[0]
  const target = `目标 ${width} × ${height} · ${preset.label}`

  if (phase === 'running' || phase === 'adopting') {
    return (
      <Order>
        <span className="secondary num" role="status">
          {target}
          {phase === 'adopting' ? ' · 正在保存…' : <Going node={node} since={task?.startedAt} />}
        </span>
        <span className="gap" />
        {phase === 'running' && (
          <Button kind="outline" onClick={stop}>
            停止等待
          </Button>
        )}
      </Order>
    )
  }
  if (phase === 'error') {
    return (
      <Order heading={<span className="num">{target}</span>}>
        <ErrorLine>{error}</ErrorLine>
        <span className="gap" />
        <Button onClick={adjust}>调整范围</Button>
        <Button kind="seal" onClick={start}>
          重试
        </Button>
      </Order>
    )
  }

  const isTooLarge = width * height > maxPixels
  const refusal = !model
    ? '请选择支持扩图的图片模型'
    : isTooLarge
      ? '目标尺寸过大，请缩小范围'
      : presetError
  const choose = (value: string) => {
    try {
      onLayout(choosePreset(layout, picture, value === free ? undefined : value))
      setPresetError('')
    } catch (failure) {
      setPresetError(messageOf(failure, ''))
    }
  }
  const heading = (
    <>
      <span className="num">{target}</span>
      <ErrorLine>{refusal}</ErrorLine>
    </>
  )
  return (
    <Order heading={heading}>
      <Select
        look="plain"
        label="扩图比例"
        preferAbove
        options={presetOptions}
        value={preset.value}
        onChange={choose}
      />
      <IconButton
        icon={RotateCcw}
        label="重置"
        disabled={!isExpanded(layout) && !layout.preset}
        onClick={() => {
          setPresetError('')
          onReset()
        }}
      />
      <hr />
      <ModelChoice node={node} expansion={expansion} />
      <span className="gap" />
      <Button onClick={onClose}>返回画布</Button>
      <Button
        kind="seal"
        disabled={!task && (!isExpanded(layout) || isTooLarge || !model)}
        onClick={start}
      >
        {task ? '查询结果' : '生成扩图'}
      </Button>
    </Order>
  )
}

function Going({ node, since }: { node: DataflowNode; since?: number }) {
  const { session } = useEditor()
  const progress = useSession(session, ({ runs }) => runs.get(node.id))
  const [opened] = useState(Date.now)
  const time = useElapsed(since ?? opened)
  return ` · ${describeProgress(progress).label} · 已用时 ${time}`
}

function ModelChoice({ node, expansion }: Pick<Props, 'node' | 'expansion'>) {
  const editor = useEditor()
  const { models, model } = expansion
  const series = model && seriesOf(model)
  const inSeries = models.filter(item => seriesOf(item) === series)
  const choose = (modelId?: string) => changeNode(editor, node.id, item => ({ ...item, modelId }))
  const names = [...new Set(models.map(seriesOf))]
  return (
    <>
      <Select
        look="plain"
        label="扩图系列"
        preferAbove
        placeholder="选择系列"
        options={names.map(value => ({ value, label: imageSeriesName(value) }))}
        value={series ?? ''}
        disabled={names.length === 0}
        onChange={value => choose(models.find(item => seriesOf(item) === value)?.id)}
      />
      {model && (
        <Select
          look="plain"
          label="扩图模型"
          preferAbove
          minWidth={280}
          options={inSeries.map(({ id, label = id }) => ({ value: id, label }))}
          value={model.id}
          onChange={choose}
        />
      )}
    </>
  )
}
