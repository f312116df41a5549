import { RotateCcw } from 'lucide-react'
import { useState } from 'react'
import { useStore } from 'zustand'
import { messageOf } from '../../api/request'
import { changeNode } from '../../canvas/commands/cards'
import { orderExpansion } from '../../canvas/commands/expand'
import { useEditor } from '../../canvas/editor'
import {
  choosePreset,
  type ExpandLayout,
  expandPresets,
  isExpanded,
  targetSize,
} from '../../model/edits/expand-layout'
import type { Size } from '../../model/geometry/box'
import { maxPixels } from '../../model/limits'
import { canOutpaint } from '../../model/models/capabilities'
import type { ModelEntry } from '../../model/models/catalog'
import { classifyImageSeries, imageSeriesName } from '../../model/models/series'
import { modelOnCanvas, pickResolution } from '../../model/models/traits'
import { expectedPrice } from '../../model/price'
import type { DataflowNode, Id } from '../../model/types'
import { Button, IconButton } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Select } from '../../ui/Select'
import type { Actions } from '../../ui/use-actions'
import { Order } from '../room/Order'
import { SizeChoice } from '../room/SizeChoice'
import { useWantedSize } from '../room/use-wanted-size'

const free = 'free'
const presetOptions = [
  { value: free, label: '自由' },
  ...expandPresets.map(({ value, label, group }) => ({ value, label, group })),
]

const seriesOf = (model: ModelEntry) => model.series || classifyImageSeries(model) || model.id

interface Props {
  node: DataflowNode
  assetId: Id
  picture: Size
  layout: ExpandLayout
  actions: Actions
  onLayout: (layout: ExpandLayout) => void
  onReset: () => void
  onClose: () => void
}

/** What is ordered for the frame. */
export function ExpandOrder(props: Props) {
  const { node, assetId, picture, layout, actions, onLayout, onReset, onClose } = props
  const editor = useEditor()
  const choice = useExpandModel(node)
  const { model } = choice
  const [presetError, setPresetError] = useState('')
  const { width, height } = targetSize(picture, layout.margins)
  const preset = presetOptions.find(({ value }) => value === layout.preset) ?? presetOptions[0]
  const isOrdering = actions.busy.size > 0

  const isTooLarge = width * height > maxPixels
  const refusal = !model
    ? '请选择支持扩图的图片模型'
    : picture.width * picture.height >= maxPixels
      ? '图片过大，没有可扩展的范围，请先缩小图片'
      : isTooLarge
        ? '目标尺寸过大，请缩小范围'
        : presetError || actions.error
  const choose = (value: string) => {
    try {
      onLayout(choosePreset(layout, picture, value === free ? undefined : value))
      setPresetError('')
    } catch (failure) {
      setPresetError(messageOf(failure, ''))
    }
  }
  const order = () => {
    if (!model) return
    const place = () => orderExpansion(editor, node.id, assetId, picture, model, choice.size)
    actions.run('order', place, '提交失败')
  }
  const price = expectedPrice(model, choice.size)
  const heading = (
    <>
      <span className="num">
        目标 {width} × {height} · {preset.label}
        {price && ` · ${price}`}
      </span>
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
      <ModelChoice node={node} {...choice} />
      <span className="gap" />
      <Button disabled={isOrdering} onClick={onClose}>
        返回画布
      </Button>
      <Button
        kind="seal"
        busy={isOrdering}
        disabled={!isExpanded(layout) || isTooLarge || !model}
        onClick={order}
      >
        {isOrdering ? '提交中…' : '生成扩图'}
      </Button>
    </Order>
  )
}

interface ExpandModel {
  models: ModelEntry[]
  model?: ModelEntry
  size: string
  chooseSize(size: string): void
}

/** The models that can enlarge a picture, and the one that is asked. */
function useExpandModel({ modelId }: DataflowNode): ExpandModel {
  const catalog = useStore(useEditor().catalog.state)
  const [wantedSize, chooseSize] = useWantedSize('expand')
  const models = catalog.models.filter(model => canOutpaint(model) && modelOnCanvas(model))
  const wanted = modelId || catalog.modelDefaults.image
  const model = models.find(({ id }) => id === wanted) ?? (modelId ? undefined : models[0])
  return { models, model, size: pickResolution(model, wantedSize), chooseSize }
}

function ModelChoice(props: ExpandModel & { node: DataflowNode }) {
  const { node, models, model, size, chooseSize } = props
  const editor = useEditor()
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
      {model && <SizeChoice sizes={model.resolutions} size={size} onChoose={chooseSize} />}
    </>
  )
}
