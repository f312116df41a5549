import { useEditor } from '../../canvas/editor'
import { inputAssets } from '../../model/flow/values'
import {
  capabilityProfile,
  imageOptionsOf,
  type ModelCapabilityProfile,
  maxInputImages,
} from '../../model/models/capabilities'
import { nodeAspect, nodeResolution, offeredAspects } from '../../model/models/traits'
import { dataNumber, dataText } from '../../model/nodes/node-data'
import type { DataflowNode } from '../../model/types'
import { isOutpaint } from '../../runs/check-node'
import { outpaintMargins } from '../../runs/generation-form'
import { useGraph } from '../../store/use-session'
import { Choice, NumberRow } from '../Row'
import { type EditNode, useNodeEdit } from '../use-node-edit'
import type { PanelProps } from './panel'

const sides = { left: '左', right: '右', top: '上', bottom: '下' } as const

const sources = [
  { value: 'linked', label: '接入图像' },
  { value: 'local', label: '节点图像' },
  { value: 'append', label: '按顺序组合' },
]

export function ImageSettings({ node, model, isEditable }: PanelProps) {
  const { session } = useEditor()
  const edit = useNodeEdit(node)
  const isLinked = useGraph(session, graph => inputAssets(graph, node.id, 'reference').length > 0)
  if (!model) return <p className="ticket-hint">请先配置模型</p>

  const can = capabilityProfile(model)
  const limit = maxInputImages(model)
  const disabled = !isEditable
  const hasTwoSources = isLinked && (node.referenceAssetIds?.length ?? 0) > 0
  return (
    <>
      {isOutpaint(node) && <Margins node={node} edit={edit} disabled={disabled} />}
      <Operation node={node} can={can} edit={edit} disabled={disabled} />
      <Choice
        label="比例"
        name="输出比例"
        options={offeredAspects(model)}
        value={nodeAspect(node, model)}
        minWidth={280}
        disabled={disabled}
        onChange={aspectRatio => edit({ aspectRatio })}
      />
      <Choice
        label="分辨率"
        name="输出分辨率"
        options={(model.resolutions ?? []).map(value => ({ value, label: value }))}
        value={nodeResolution(node, model)}
        disabled={disabled}
        onChange={resolution => edit({ resolution })}
      />
      {imageOptionsOf(node).operation !== 'layers' && (
        <Making node={node} can={can} edit={edit} disabled={disabled} />
      )}
      {hasTwoSources && (
        <Choice
          label="图像来源"
          options={sources}
          value={dataText(node, 'imageMode')}
          placeholder="请选择来源"
          disabled={disabled}
          onChange={imageMode => edit({ imageMode })}
        />
      )}
      <p className="ticket-hint num">
        {!can.textToImage && '当前模型需要连接或上传原图。'}
        {limit === 0
          ? '当前模型只由文字生成图像。'
          : `最多 ${limit} 张输入图像${can.nativeMask ? ' · 支持蒙版' : ''}`}
      </p>
    </>
  )
}

interface PartProps {
  node: DataflowNode
  edit: EditNode
  disabled: boolean
}

interface OptionProps extends PartProps {
  can: ModelCapabilityProfile
}

function Margins({ node, edit, disabled }: PartProps) {
  const margins = outpaintMargins(node)
  return Object.entries(sides).map(([side, name]) => (
    <NumberRow
      key={side}
      label={`${name}扩展 px`}
      value={margins[side as keyof typeof sides]}
      min={0}
      max={4096}
      step={16}
      disabled={disabled}
      onChange={value => edit({ [side]: value })}
    />
  ))
}

/** Whether pictures are made and edited, or taken apart into layers. */
function Operation({ node, can, edit, disabled }: OptionProps) {
  const { operation } = imageOptionsOf(node)
  const isLayers = operation === 'layers'
  return (
    <>
      {(can.maxLayers > 0 || isLayers) && (
        <Choice
          label="操作"
          name="图像操作"
          options={[
            { value: '', label: '生成 / 编辑' },
            { value: 'layers', label: '图层拆分', disabled: can.maxLayers === 0 },
          ]}
          value={operation ?? ''}
          disabled={disabled}
          onChange={value =>
            edit({
              imageOperation: value || null,
              quantity: 1,
              ...(value && { imageBackground: 'auto' }),
            })
          }
        />
      )}
      {isLayers && <p className="ticket-hint">连接一张原图，输出底图和各个图层。</p>}
      {isLayers && can.maxLayers === 99 && (
        <NumberRow
          label="最多输出"
          name="拆层最多输出图片数"
          value={dataNumber(node, 'layerMaxImages') ?? 30}
          min={2}
          max={100}
          unit="张"
          disabled={disabled}
          onChange={layerMaxImages => edit({ layerMaxImages })}
        />
      )}
    </>
  )
}

/** How pictures are made: with a selection or without, on which ground, how many. */
function Making({ node, can, edit, disabled }: OptionProps) {
  const { session } = useEditor()
  const hasMask = useGraph(session, graph => inputAssets(graph, node.id, 'mask').length > 0)
  const { background, editMode } = imageOptionsOf(node)
  const isTransparent = background === 'transparent'
  return (
    <>
      {hasMask && (
        <Choice
          label="选区编辑"
          name="选区编辑方式"
          options={[
            { value: 'auto', label: '自动选择' },
            { value: 'mask', label: '原生蒙版', disabled: !can.nativeMask },
            { value: 'markup', label: '标记编辑', disabled: !can.markup },
            { value: 'instruction', label: '指令编辑', disabled: !can.imageEdit },
          ]}
          value={editMode}
          disabled={disabled}
          onChange={value => edit({ editMode: value, quantity: 1 })}
        />
      )}
      {(can.transparency || isTransparent) && (
        <Choice
          label="背景"
          name="图像背景"
          options={[
            { value: 'auto', label: '默认' },
            {
              value: 'transparent',
              label: can.transparency === 'prompt' ? '透明（指令）' : '透明',
              disabled: !can.transparency,
            },
          ]}
          value={background ?? 'auto'}
          disabled={disabled}
          onChange={imageBackground => edit({ imageBackground })}
        />
      )}
      {isTransparent && can.transparency === 'rgba-input' && (
        <p className="ticket-hint">需要一张带透明通道的 PNG 原图。</p>
      )}
      {!hasMask && (
        <Choice
          label="数量"
          name="生成数量"
          options={[1, 2, 3, 4].map(count => ({ value: String(count), label: `${count} 张` }))}
          value={String(dataNumber(node, 'quantity') ?? 1)}
          disabled={disabled}
          onChange={count => edit({ quantity: Number(count) })}
        />
      )}
    </>
  )
}
