import {
  AudioLines,
  ChevronsLeft,
  ChevronsRight,
  Clapperboard,
  GripVertical,
  Image,
  ImagePlus,
  type LucideIcon,
  Plus,
  TextCursorInput,
  Type,
  Workflow,
} from 'lucide-react'
import { useRef, useState } from 'react'
import { createNode, createNote } from '../../canvas/commands/create'
import { pickAndImport } from '../../canvas/commands/import'
import { useEditable, useEditor, useEditorState } from '../../canvas/editor'
import { CanvasLimits } from '../../model/limits'
import { shortLabel } from '../../model/nodes/kinds'
import type { NodeKind } from '../../model/types'
import { lookOf } from '../../nodes/contents'
import { useSession } from '../../store/use-session'
import { IconButton, Tile } from '../../ui/Button'
import { classes } from '../../ui/classes'
import { Icon } from '../../ui/Icon'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { type Dock, useDock } from './dock'
import './palette.css'

/** How long a bar that opened under the mouse stays after it has left. */
const closeAfter = 180

const aiTools: { kind: NodeKind; category: string; icon: LucideIcon }[] = [
  { kind: 'ai-image-openai', category: 'is-image', icon: Image },
  { kind: 'ai-video-minimax', category: 'is-video', icon: Clapperboard },
  { kind: 'ai-tts', category: 'is-audio', icon: AudioLines },
]

const workflow: NodeKind[][] = [
  ['ai-chat'],
  ['image-display', 'video-display', 'audio-display', 'file-link'],
  ['image-prompt-extract', 'mask-editor', 'image-expand', 'image-local-edit'],
]

const menuLabels: Partial<Record<NodeKind, string>> = {
  'image-prompt-extract': '反推提示词',
  'image-expand': '扩图',
}

/** Everything that can be put on the canvas, in a bar that docks at three sides. */
export function Palette() {
  const bar = useRef<HTMLElement>(null)
  const { dock, isDragged, handle } = useDock(bar)
  const [isPinned, setPinned] = useState(false)
  const [isHovered, setHovered] = useState(false)
  const timer = useRef(0)
  const isOpen = isPinned || isHovered || isDragged

  const hover = (isInside: boolean, pointer: string) => {
    if (pointer !== 'mouse') return
    window.clearTimeout(timer.current)
    if (isInside) setHovered(true)
    else timer.current = window.setTimeout(() => setHovered(false), closeAfter)
  }
  return (
    <nav
      ref={bar}
      className={classes('bar palette', `at-${dock}`, isOpen && 'is-open')}
      aria-label="添加到画布"
      onPointerEnter={event => hover(true, event.pointerType)}
      onPointerLeave={event => hover(false, event.pointerType)}
    >
      <div className="palette-head">
        <button
          type="button"
          className="palette-grip"
          aria-label="拖动工具栏"
          title="拖动以停靠到左侧、上方或右侧"
          {...handle}
        >
          <Icon of={GripVertical} />
        </button>
        <IconButton
          icon={!isOpen ? Plus : isPinned ? ChevronsLeft : ChevronsRight}
          label={isPinned ? '收起侧栏' : '展开侧栏'}
          aria-expanded={isOpen}
          onClick={() => {
            setPinned(!isPinned)
            if (isPinned) setHovered(false)
          }}
        />
      </div>
      {isOpen && <Entries dock={dock} />}
    </nav>
  )
}

function Entries({ dock }: { dock: Dock }) {
  const editor = useEditor()
  const isEditable = useEditable()
  const isImporting = useEditorState(state => state.isImporting)
  const isFullOfNotes = useSession(
    editor.session,
    ({ graph }) => (graph.notes?.length ?? 0) >= CanvasLimits.notes,
  )
  const menu = workflow.flatMap((section, index) =>
    section.map(
      (kind, at): MenuEntry => ({
        label: menuLabels[kind] ?? shortLabel(kind),
        icon: lookOf(kind).icon,
        separated: index > 0 && at === 0,
        onChoose: () => createNode(editor, kind),
      }),
    ),
  )
  return (
    <>
      <Tile
        icon={ImagePlus}
        label={isImporting ? '正在导入…' : '添加素材'}
        disabled={!isEditable || isImporting}
        onClick={() => pickAndImport(editor)}
      />
      <hr />
      <div role="group" aria-label="AI 工具">
        {aiTools.map(({ kind, category, icon }) => (
          <Tile
            key={kind}
            className={category}
            icon={icon}
            label={shortLabel(kind)}
            disabled={!isEditable}
            onClick={() => createNode(editor, kind)}
          />
        ))}
      </div>
      <hr />
      <div role="group" aria-label="基础工具">
        <Tile
          icon={Type}
          label="文本"
          disabled={!isEditable}
          onClick={() => createNode(editor, 'text-display')}
        />
        <Tile
          icon={TextCursorInput}
          label="标注"
          disabled={!isEditable || isFullOfNotes}
          onClick={() => createNote(editor)}
        />
      </div>
      <hr />
      <Menu
        entries={menu}
        label="工作流"
        side={dock === 'top' ? undefined : dock === 'left' ? 'right' : 'left'}
      >
        {trigger => <Tile icon={Workflow} label="工作流" disabled={!isEditable} {...trigger} />}
      </Menu>
    </>
  )
}
