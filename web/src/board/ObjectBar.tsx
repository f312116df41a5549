import {
  AlignEndHorizontal,
  AlignEndVertical,
  AlignStartHorizontal,
  AlignStartVertical,
  Lock,
  LockOpen,
  Trash2,
} from 'lucide-react'
import { removeLayers, updateObject } from '../model/board/board'
import {
  alignObjects,
  groupObjects,
  inks,
  type LineStyle,
  lineWidths,
  noteSizes,
} from '../model/board/objects'
import type { BoardObject } from '../model/document/board-schema'
import { newId } from '../model/new-id'
import { Button, IconButton } from '../ui/Button'
import type { LucideIcon } from '../ui/Icon'
import { Select } from '../ui/Select'
import { useBoard, useBoardEditor, useBoardState } from './board-editor'

const lines: Readonly<Record<LineStyle, string>> = {
  solid: '直线 1',
  dotted: '虚线 2',
  arrow: '箭头（3）',
}

const sides = [
  ['left', '向左对齐', AlignStartVertical],
  ['right', '向右对齐', AlignEndVertical],
  ['top', '向上对齐', AlignStartHorizontal],
  ['bottom', '向下对齐', AlignEndHorizontal],
] as const satisfies readonly (readonly [string, string, LucideIcon])[]

/** How lines are drawn, or what can be done with the selected notes, drawings and groups. */
export function ObjectBar() {
  const board = useBoardEditor()
  const tool = useBoardState(state => state.tool)
  const pen = useBoardState(state => state.pen)
  const chosen = useBoardState(state => state.objectIds)
  const all = useBoard(({ objects }) => objects)
  const objects = all.filter(({ id }) => chosen.has(id))
  const [first] = objects
  const changeAll = (part: Partial<BoardObject>) =>
    board.edit(now =>
      objects.reduce((next, { id }) => updateObject(next, id, it => ({ ...it, ...part })), now),
    )

  if (tool === 'line') {
    const change = (part: Partial<typeof pen>) => board.state.setState({ pen: { ...pen, ...part } })
    return (
      <div className="bar board-object-bar" role="toolbar" aria-label="绘制线条">
        <Select
          look="plain"
          label="线条样式"
          options={Object.entries(lines).map(([value, label]) => ({ value, label }))}
          value={pen.style}
          onChange={style => change({ style: style as LineStyle })}
        />
        <Select
          look="plain"
          label="线条粗细"
          options={lineWidths.map(width => ({ value: String(width), label: `${width} px` }))}
          value={String(pen.width)}
          onChange={width => change({ width: Number(width) })}
        />
        <Colours label="线条颜色" value={pen.colour} onChange={colour => change({ colour })} />
      </div>
    )
  }
  if (!first) return null
  const isNote = objects.every(({ kind }) => kind === 'note')
  const isGroup = objects.length === 1 && first.kind === 'group'
  return (
    <div className="bar board-object-bar" role="toolbar" aria-label="选中对象">
      {isNote && (
        <>
          <Select
            look="plain"
            label="文字大小"
            options={[...new Set([...noteSizes, first.fontSize ?? 18])]
              .toSorted((a, b) => a - b)
              .map(size => ({ value: String(size), label: `${size} px` }))}
            value={String(first.fontSize ?? 18)}
            onChange={size => changeAll({ fontSize: Number(size) })}
          />
          <Colours label="文字颜色" value={first.color} onChange={color => changeAll({ color })} />
          <Button
            aria-pressed={first.background !== undefined && first.background !== 'transparent'}
            onClick={() =>
              changeAll({
                background:
                  first.background && first.background !== 'transparent' ? 'transparent' : inks[5],
              })
            }
          >
            背景
          </Button>
          <Button
            aria-pressed={first.autoSize === true}
            onClick={() => changeAll({ autoSize: !first.autoSize })}
          >
            自动大小
          </Button>
          <hr />
        </>
      )}
      {objects.length > 1 && (
        <>
          {sides.map(([side, label, icon]) => (
            <IconButton
              key={side}
              icon={icon}
              label={label}
              onClick={() => board.edit(now => alignObjects(now, chosen, side))}
            />
          ))}
          <Button
            onClick={() => {
              const id = newId()
              board.edit(now => groupObjects(now, id, chosen))
              board.selectObjects([id])
            }}
          >
            成组
          </Button>
        </>
      )}
      {isGroup && (
        <Button onClick={() => board.edit(now => removeLayers(now, chosen))}>取消分组</Button>
      )}
      <IconButton
        icon={first.locked ? Lock : LockOpen}
        label={first.locked ? '解锁' : '锁定'}
        onClick={() => changeAll({ locked: !first.locked })}
      />
      {!isGroup && (
        <IconButton
          icon={Trash2}
          label="删除选中对象"
          onClick={() => board.edit(now => removeLayers(now, chosen))}
        />
      )}
    </div>
  )
}

interface ColoursProps {
  label: string
  value?: string
  onChange: (colour: string) => void
}

function Colours({ label, value, onChange }: ColoursProps) {
  return (
    <span className="board-colours" role="group" aria-label={label}>
      {inks.map(colour => (
        <button
          key={colour}
          type="button"
          aria-label={`${label} ${colour}`}
          aria-pressed={colour === value}
          style={{ background: colour }}
          onClick={() => onChange(colour)}
        />
      ))}
    </span>
  )
}
