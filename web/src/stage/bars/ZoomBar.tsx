import {
  Grid3x3,
  LayoutDashboard,
  Maximize,
  Minus,
  Plus,
  Redo2,
  Spline,
  Trash2,
  Undo2,
} from 'lucide-react'
import { deleteSelection, tidy } from '../../canvas/commands/selection'
import { useEditable, useEditor, useEditorState } from '../../canvas/editor'
import { resetZoom, showAll, zoomBy } from '../../canvas/view-commands'
import { zoomLabel } from '../../model/geometry/view'
import type { Background, WireStyle } from '../../model/types'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/Button'
import type { LucideIcon } from '../../ui/Icon'
import { Menu } from '../../ui/Menu'
import './bars.css'

const backgrounds: Readonly<Record<Background, string>> = {
  plain: '纯色',
  dots: '网点',
  grid: '网格',
}

const wireStyles: Readonly<Record<WireStyle, string>> = { bezier: '曲线', rounded: '折线' }

export function ZoomBar() {
  const editor = useEditor()
  const { session } = editor
  const isEditable = useEditable()
  const zoom = useSession(session, ({ view }) => zoomLabel(view.scale))
  return (
    <div className="bar zoom-bar" role="toolbar" aria-label="画布工具">
      {isEditable && <StepButtons />}
      <IconButton icon={Minus} label="缩小画布" onClick={() => zoomBy(editor, 1 / 1.2)} />
      <button
        type="button"
        className="btn num zoom-label"
        title="恢复 100%"
        onClick={() => resetZoom(editor)}
      >
        {zoom}
      </button>
      <IconButton icon={Plus} label="放大画布" onClick={() => zoomBy(editor, 1.2)} />
      <IconButton icon={Maximize} label="适应全部对象" onClick={() => showAll(editor)} />
      {isEditable && <CanvasLook />}
    </div>
  )
}

function StepButtons() {
  const editor = useEditor()
  const { session } = editor
  const mayUndo = useSession(session, state => state.past.length > 0)
  const mayRedo = useSession(session, state => state.future.length > 0)
  const hasSelection = useEditorState(state => state.selection.size > 0)
  const hasLink = useEditorState(state => state.selectedLink !== null)
  return (
    <>
      <IconButton
        icon={Undo2}
        label="撤销"
        title="撤销 · Ctrl / Cmd + Z"
        disabled={!mayUndo}
        onClick={session.undo}
      />
      <IconButton
        icon={Redo2}
        label="重做"
        title="重做 · Ctrl / Cmd + Shift + Z"
        disabled={!mayRedo}
        onClick={session.redo}
      />
      <IconButton
        icon={Trash2}
        label="删除选中对象"
        disabled={!hasSelection && !hasLink}
        onClick={() => deleteSelection(editor)}
      />
      <hr />
    </>
  )
}

function CanvasLook() {
  const editor = useEditor()
  const { session } = editor
  const background = useSession(session, state => state.background)
  const wireStyle = useSession(session, ({ graph }) => graph.wireStyle ?? 'bezier')
  const hasItems = useSession(
    session,
    ({ graph }) => graph.nodes.length + (graph.notes?.length ?? 0) >= 2,
  )
  return (
    <>
      <hr />
      <Choice
        icon={Grid3x3}
        label="画布背景"
        choices={backgrounds}
        value={background}
        onChoose={session.setBackground}
      />
      <Choice
        icon={Spline}
        label="连线样式"
        choices={wireStyles}
        value={wireStyle}
        onChoose={style => editor.edit(graph => ({ ...graph, wireStyle: style }))}
      />
      <IconButton
        icon={LayoutDashboard}
        label="整理画布"
        disabled={!hasItems}
        onClick={() => tidy(editor)}
      />
    </>
  )
}

interface ChoiceProps<Value extends string> {
  icon: LucideIcon
  label: string
  choices: Readonly<Record<Value, string>>
  value: Value
  onChoose: (value: Value) => void
}

function Choice<Value extends string>(props: ChoiceProps<Value>) {
  const { icon, label, choices, value, onChoose } = props
  const entries = Object.entries<string>(choices).map(([key, name]) => ({
    label: name,
    checked: key === value,
    onChoose: () => {
      if (key !== value) onChoose(key as Value)
    },
  }))
  return (
    <Menu entries={entries} label={label}>
      {trigger => <IconButton icon={icon} label={label} {...trigger} />}
    </Menu>
  )
}
