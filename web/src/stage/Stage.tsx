import { useLayoutEffect, useRef } from 'react'
import { carriesMedia, importDrop } from '../canvas/commands/dropped'
import { useEditable, useEditor, useEditorState } from '../canvas/editor'
import { isOnControl, pressStage } from '../canvas/gestures/press'
import { focusNodes } from '../canvas/view-commands'
import { Opened } from '../editors/Opened'
import { useSession } from '../store/use-session'
import { FaultBoundary } from '../ui/FaultBoundary'
import { Cards } from './cards/Cards'
import { Groups } from './groups/Groups'
import { listenToKeys } from './keys'
import { Notes } from './notes/Notes'
import { Wires } from './wires/Wires'
import './stage.css'
import { listenToWheel, takeScroll } from './wheel'

/** The infinite table on which everything lies. */
export function Stage() {
  const editor = useEditor()
  const { session, viewport } = editor
  const stage = useRef<HTMLDivElement>(null)
  const layer = useRef<HTMLDivElement>(null)
  const keys = useRef({ isSpaceHeld: false })
  const isCutting = useRef(false)
  const background = useSession(session, state => state.background)
  const isEditable = useEditable()

  useLayoutEffect(() => {
    if (!stage.current || !layer.current) return
    const detach = viewport.attach(stage.current, layer.current)
    const stopWheel = listenToWheel(editor, stage.current)
    const stopKeys = listenToKeys(editor, keys.current)
    return () => {
      editor.gestures.cancel()
      stopKeys()
      stopWheel()
      detach()
    }
  }, [editor, viewport])

  return (
    <div
      ref={stage}
      className="stage"
      role="application"
      aria-label="画布"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the stage takes keys
      tabIndex={0}
      data-background={background}
      data-editable={isEditable || undefined}
      onScroll={event => takeScroll(editor, event.currentTarget)}
      onPointerDown={event => {
        isCutting.current = pressStage(editor, event.nativeEvent, keys.current.isSpaceHeld)
      }}
      onContextMenu={event => {
        // It comes at the press on some systems and at the release on others.
        if (isCutting.current || event.target === event.currentTarget) event.preventDefault()
      }}
      onDoubleClick={event => {
        const card = (event.target as Element).closest<HTMLElement>('.card')
        const isPlain = card && !isOnControl(event.target as Element, event)
        if (isPlain) focusNodes(editor, [card.dataset.id ?? ''])
      }}
      onDragStart={event => event.preventDefault()}
      onDragOver={event => {
        if (!carriesMedia(event.dataTransfer)) return
        event.preventDefault()
        const { effectAllowed } = event.dataTransfer
        const effect = /link|all|uninitialized/i.test(effectAllowed) ? 'link' : 'copy'
        event.dataTransfer.dropEffect = isEditable ? effect : 'none'
        event.currentTarget.toggleAttribute('data-takes', isEditable)
      }}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        const isInside = relatedTarget instanceof Node && currentTarget.contains(relatedTarget)
        if (!isInside) currentTarget.removeAttribute('data-takes')
      }}
      onDrop={event => {
        if (!carriesMedia(event.dataTransfer)) return
        event.preventDefault()
        event.currentTarget.removeAttribute('data-takes')
        if (isEditable) importDrop(editor, event.nativeEvent)
      }}
    >
      <div ref={layer} className="layer">
        <Groups />
        <FaultBoundary fallback={null}>
          <Wires />
        </FaultBoundary>
        <Cards />
        <Notes />
        <Opened />
      </div>
      <EmptyCanvas />
    </div>
  )
}

function EmptyCanvas() {
  const { session } = useEditor()
  const isImporting = useEditorState(state => state.isImporting)
  const isEmpty = useSession(
    session,
    ({ graph, opening }) => !opening && graph.nodes.length === 0 && !graph.notes?.length,
  )
  return isEmpty && !isImporting ? (
    <p className="stage-empty">
      空白画布
      <small>写下你的想法，或把图片、视频拖进来</small>
    </p>
  ) : null
}
