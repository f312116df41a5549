import {
  AlignEndHorizontal,
  AlignEndVertical,
  AlignHorizontalDistributeCenter,
  AlignStartHorizontal,
  AlignStartVertical,
  AlignVerticalDistributeCenter,
  Group,
  Ungroup,
} from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import {
  align,
  distribute,
  groupSelection,
  ungroupSelection,
} from '../../canvas/commands/selection'
import { useEditable, useEditor, useEditorState } from '../../canvas/editor'
import { selectedGroups } from '../../model/flow/selection'
import { boundsOf } from '../../model/geometry/box'
import { boxOnScreen } from '../../model/geometry/view'
import type { Id } from '../../model/types'
import { useSession } from '../../store/use-session'
import { Button, IconButton } from '../../ui/Button'
import { NoteFormat } from '../notes/NoteFormat'
import './bars.css'
import { placeBelow } from './placement'

const sides = [
  { side: 'left', label: '向左对齐', key: '←', icon: AlignStartVertical },
  { side: 'right', label: '向右对齐', key: '→', icon: AlignEndVertical },
  { side: 'top', label: '向上对齐', key: '↑', icon: AlignStartHorizontal },
  { side: 'bottom', label: '向下对齐', key: '↓', icon: AlignEndHorizontal },
] as const

const axes = [
  { axis: 'x', label: '横向均匀分布', icon: AlignHorizontalDistributeCenter },
  { axis: 'y', label: '垂直均匀分布', icon: AlignVerticalDistributeCenter },
] as const

/** What can be done with several things at once, or with the note being written. */
export function SelectionBar() {
  const editor = useEditor()
  const isEditable = useEditable()
  const graph = useSession(editor.session, state => state.graph)
  const selection = useEditorState(state => state.selection)
  const open = useEditorState(state => state.open)
  const note = open?.what === 'note' && graph.notes?.find(({ id }) => id === open.id)
  const groups = selectedGroups(graph, selection).length
  const hasGroup = groups > 0
  if (!isEditable) return null
  if (note) {
    return (
      <FloatingBar label="标注格式" around={[note.id]}>
        <NoteFormat note={note} />
      </FloatingBar>
    )
  }
  if (selection.size < 2 && !hasGroup) return null
  return (
    <FloatingBar label="选区工具" around={selection}>
      {sides.map(({ side, label, key, icon }) => (
        <IconButton
          key={side}
          icon={icon}
          label={label}
          title={`${label}（${key}）`}
          disabled={selection.size < 2}
          onClick={() => align(editor, side)}
        />
      ))}
      <hr />
      {axes.map(({ axis, label, icon }) => (
        <IconButton
          key={axis}
          icon={icon}
          label={label}
          disabled={selection.size < 3}
          onClick={() => distribute(editor, axis)}
        />
      ))}
      <hr />
      <IconButton
        icon={Group}
        label="成组"
        disabled={selection.size < 2}
        onClick={() => groupSelection(editor)}
      />
      <IconButton
        icon={Ungroup}
        label="取消分组"
        disabled={!hasGroup}
        onClick={() => ungroupSelection(editor)}
      />
      {groups === 1 && (
        <>
          <hr />
          <Button onClick={() => editor.open({ what: 'library', publishes: 'group' })}>
            分享此组
          </Button>
        </>
      )}
    </FloatingBar>
  )
}

interface BarProps {
  label: string
  around: Iterable<Id>
  children: ReactNode
}

/** A bar that stays below what it is for, also while the view moves. */
function FloatingBar({ label, around, children }: BarProps) {
  const { viewport, scene, items } = useEditor()
  const bar = useRef<HTMLDivElement>(null)
  const panel = useEditorState(state => state.panel)

  useLayoutEffect(() => {
    const ids = new Set(around)
    const boundsNow = () => {
      const boxes = items().filter(({ id }) => ids.has(id))
      const members = [...ids].flatMap(id => scene.getState().boxes.get(id) ?? [])
      return boundsOf(boxes.length > 0 ? boxes : members)
    }
    let bounds = boundsNow()
    const place = () => {
      const { current } = bar
      const zoomBar = current?.parentElement?.querySelector<HTMLElement>('.zoom-bar')
      if (!current || !bounds || !zoomBar) return
      const { width, height } = viewport.size
      const bars = [
        {
          x: zoomBar.offsetLeft,
          y: zoomBar.offsetTop,
          width: zoomBar.offsetWidth,
          height: zoomBar.offsetHeight,
        },
      ]
      // The assistant lies below the stage, or beside it.
      if (panel && !panel.widened) bars.push(panel)
      const { x, y } = placeBelow(
        boxOnScreen(bounds, viewport.shown),
        { width: current.offsetWidth, height: current.offsetHeight },
        { width: panel?.widened ? panel.x : width, height },
        bars,
      )
      current.style.translate = `${Math.round(x)}px ${Math.round(y)}px`
    }
    place()
    const stopFollowing = viewport.follow(place)
    const unsubscribe = scene.subscribe(() => {
      bounds = boundsNow()
      place()
    })
    return () => {
      stopFollowing()
      unsubscribe()
    }
  }, [around, viewport, scene, items, panel])

  return (
    <div ref={bar} className="bar selection-bar" role="toolbar" aria-label={label}>
      {children}
    </div>
  )
}
