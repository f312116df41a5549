import { Order } from '../editors/room/Order'
import { updateItem } from '../model/board/board'
import { boardRatios, expandTo } from '../model/board/expansion'
import { canSelect, clearSelection, featherSteps, pictureSize } from '../model/board/selection'
import type { BoardItem } from '../model/document/board-schema'
import { closedLayout, targetSize } from '../model/edits/expand-layout'
import { Button } from '../ui/Button'
import { OneOf } from '../ui/OneOf'
import { Select } from '../ui/Select'
import { Slider } from '../ui/Slider'
import { TextField } from '../ui/TextField'
import { modelOf, useBoardEditor, useBoardState, useSelectedItem } from './board-editor'
import { orderEdit, orderErase } from './commands/order'
import { cropItem } from './commands/pictures'
import { showBoard } from './view-commands'

const modes = [
  { id: 'add', label: '加选', title: '按住 Shift 加选' },
  { id: 'subtract', label: '减选', title: '按住 Ctrl 减选' },
] as const

const acts = { precision: '开始编辑', expand: '开始扩图', enhance: '开始修复' } as const

/** What is wanted of the selected picture, and of which model. */
export function OrderBar() {
  const board = useBoardEditor()
  const item = useSelectedItem()
  const state = useBoardState(now => now)
  if (!item) return null
  const { module, crop, busy, tool } = state
  const setState = board.state.setState
  if (crop) {
    return (
      <Order>
        <span className="gap" />
        <Button onClick={() => setState({ crop: null })}>取消</Button>
        <Button kind="seal" busy={busy !== null} onClick={() => cropItem(board, item, crop)}>
          确认裁切
        </Button>
      </Order>
    )
  }
  const { choices, model } = modelOf(state)
  const isMaterial = item.kind === 'material'
  const isSelecting = !['move', 'hand', 'line'].includes(tool)
  const heading =
    module === 'expand' ? (
      <Expansion item={item} />
    ) : module === 'precision' && isSelecting ? (
      <SelectionSettings item={item} />
    ) : module === 'precision' && !isMaterial ? (
      <TextField
        aria-label="整体修改要求"
        placeholder="希望怎么修改？"
        maxLength={5000}
        value={state.wish}
        onChange={event => setState({ wish: event.target.value })}
      />
    ) : undefined
  return (
    <Order heading={heading && <div className="board-wish">{heading}</div>}>
      <Select
        look="plain"
        label="编辑模型"
        placeholder="没有可用的模型"
        preferAbove
        minWidth={280}
        options={choices.map(({ id, label = id }) => ({ value: id, label }))}
        value={model?.id ?? ''}
        onChange={id => setState({ modelIds: { ...state.modelIds, [module]: id } })}
      />
      <span className="gap" />
      {module === 'precision' && item.selection && !isMaterial && (
        <Button disabled={busy !== null || !model} onClick={() => orderErase(board, item)}>
          一键擦除
        </Button>
      )}
      <Button
        kind="seal"
        busy={busy === 'order'}
        disabled={!model || (busy !== null && busy !== 'order')}
        onClick={() => orderEdit(board)}
      >
        {isMaterial && module === 'precision' ? '调整元素大小' : acts[module]}
      </Button>
    </Order>
  )
}

function SelectionSettings({ item }: { item: BoardItem }) {
  const board = useBoardEditor()
  const { mode, brush, tool } = useBoardState(state => state)
  const setState = board.state.setState
  if (!canSelect(item)) return <span className="muted">图片太小，无法建立选区</span>
  const setFeather = (value: string) =>
    board.edit(now => updateItem(now, item.id, it => ({ ...it, featherPx: Number(value) })))
  return (
    <>
      <OneOf
        label="选区方式"
        options={modes}
        value={mode}
        onChange={value => setState({ mode: value })}
      />
      {tool === 'brush' && (
        <span className="room-setting">
          笔刷
          <Slider
            label="笔刷"
            min={2}
            max={200}
            value={brush}
            onChange={value => setState({ brush: value })}
          />
          <output className="num">{brush}</output>
        </span>
      )}
      <Select
        look="plain"
        label="边缘羽化"
        preferAbove
        options={featherSteps.map(step => ({ value: String(step), label: `边缘羽化 ${step} px` }))}
        value={String(item.featherPx ?? 0)}
        onChange={setFeather}
      />
      <Button
        disabled={!item.selection}
        onClick={() => board.edit(now => updateItem(now, item.id, clearSelection))}
      >
        清空
      </Button>
      <Button onClick={() => setState({ tool: 'move' })}>完成选区</Button>
    </>
  )
}

function Expansion({ item }: { item: BoardItem }) {
  const board = useBoardEditor()
  const size = pictureSize(item)
  const target = targetSize(size, item.outpaintOffsets ?? closedLayout.margins)
  const choose = (label: string) => {
    const ratio = boardRatios.find(preset => preset.label === label)?.value
    const outpaintOffsets = expandTo(size, ratio)
    board.edit(now => updateItem(now, item.id, it => ({ ...it, outpaintOffsets })))
    const scale = item.width / size.width
    const { width, height } = targetSize(size, outpaintOffsets)
    showBoard(board, [{ ...item, width: width * scale, height: height * scale }])
  }
  return (
    <>
      <Select
        look="plain"
        label="扩图比例"
        placeholder="选择比例"
        preferAbove
        options={boardRatios.map(({ label }) => ({ value: label, label }))}
        value=""
        onChange={choose}
      />
      <span className="num secondary">
        {target.width} × {target.height}
      </span>
    </>
  )
}
