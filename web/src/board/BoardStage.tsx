import { useLayoutEffect, useRef } from 'react'
import { scaleStyle } from '../canvas/viewport'
import { CropFrame } from '../editors/crop/CropFrame'
import { updateItem } from '../model/board/board'
import { newDrawing } from '../model/board/objects'
import { regionColour } from '../model/board/regions'
import { pictureSize } from '../model/board/selection'
import type { BoardConnection, BoardItem } from '../model/document/board-schema'
import { toGraph } from '../model/geometry/view'
import { newId } from '../model/new-id'
import type { Point } from '../model/types'
import { useSession } from '../store/use-session'
import '../stage/stage.css'
import { classes } from '../ui/classes'
import { useBoard, useBoardEditor, useBoardState } from './board-editor'
import { followPress } from './drag'
import { ExpansionFrame } from './ExpansionFrame'
import { Objects } from './Objects'
import { SelectionLayer } from './SelectionLayer'
import { zoomBoard } from './view-commands'

const wheelStep = 1.12

/** The table of the older board with its pictures and objects. */
export function BoardStage() {
  const board = useBoardEditor()
  const { viewport, session } = board
  const stage = useRef<HTMLDivElement>(null)
  const layer = useRef<HTMLDivElement>(null)
  const trace = useRef<SVGPolylineElement>(null)
  const background = useSession(session, state => state.background)
  const tool = useBoardState(state => state.tool)
  const pen = useBoardState(state => state.pen)
  const items = useBoard(({ items }) => items)
  const connections = useBoard(({ connections }) => connections)

  useLayoutEffect(() => {
    const [table, content] = [stage.current, layer.current]
    if (!table || !content) return
    const detach = viewport.attach(table, content)
    const turn = (event: WheelEvent) => {
      event.preventDefault()
      zoomBoard(board, event.deltaY < 0 ? wheelStep : 1 / wheelStep, viewport.pointOf(event))
    }
    table.addEventListener('wheel', turn, { passive: false })
    return () => {
      table.removeEventListener('wheel', turn)
      detach()
    }
  }, [board, viewport])

  const pointOf = (event: { clientX: number; clientY: number }) =>
    toGraph(viewport.pointOf(event), viewport.shown)
  const pan = (event: React.PointerEvent) => {
    const start = viewport.shown
    const show = ({ x, y }: Point) => viewport.change({ ...start, x: start.x + x, y: start.y + y })
    followPress(event, { move: show, end: show })
  }
  const draw = (event: React.PointerEvent) => {
    const points = [pointOf(event)]
    const show = () =>
      trace.current?.setAttribute('points', points.map(({ x, y }) => `${x},${y}`).join(' '))
    const finish = () => {
      trace.current?.setAttribute('points', '')
      const drawing = newDrawing(newId(), points, pen)
      if (drawing) board.edit(now => ({ ...now, objects: [...now.objects, drawing] }))
    }
    followPress(event, {
      move(_, moved) {
        const at = pointOf(moved)
        if (moved.shiftKey) points.splice(1, points.length, at)
        else if (points.length < 3000) points.push(at)
        show()
      },
      end: finish,
      cancel: () => trace.current?.setAttribute('points', ''),
    })
  }

  return (
    <div
      ref={stage}
      className="stage"
      role="application"
      aria-label="图片画布"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the stage takes keys
      tabIndex={0}
      data-background={background}
      data-pans={tool === 'hand' || undefined}
      onPointerDownCapture={event => {
        const isPanning = event.button === 1 || (event.button === 0 && tool === 'hand')
        if (!isPanning) return
        event.stopPropagation()
        event.preventDefault()
        pan(event)
      }}
      onPointerDown={event => {
        if (event.button !== 0) return
        if (tool === 'line') return draw(event)
        board.select(null)
        pan(event)
      }}
    >
      <div ref={layer} className="layer">
        <svg className="board-lines" aria-hidden="true">
          {connections.map(connection => (
            <Connection key={connection.id} connection={connection} items={items} />
          ))}
        </svg>
        {items.map(item => item.visible && <Picture key={item.id} item={item} />)}
        <Objects />
        <svg className="board-lines" aria-hidden="true">
          <polyline ref={trace} stroke={pen.colour} strokeWidth={pen.width} />
        </svg>
      </div>
    </div>
  )
}

function Picture({ item }: { item: BoardItem }) {
  const board = useBoardEditor()
  const { viewport } = board
  const isSelected = useBoardState(({ selectedId }) => selectedId === item.id)
  const module = useBoardState(state => state.module)
  const crop = useBoardState(state => state.crop)
  const { x, y, width, height, editRegions = [] } = item
  const size = pictureSize(item)

  const press = (event: React.PointerEvent<HTMLElement>) => {
    const { tool } = board.state.getState()
    if (event.button !== 0 || tool === 'line') return
    event.stopPropagation()
    if (!isSelected) board.select(item.id)
    if (tool !== 'move' || crop) return
    const { style } = event.currentTarget
    const { scale } = viewport.shown
    const isResizing = (event.target as Element).closest('.frame-handle') !== null
    const placed = (by: Point) => {
      if (!isResizing) return { x: x + by.x / scale, y: y + by.y / scale, width, height }
      const wide = Math.max(16, width + by.x / scale)
      return { x, y, width: wide, height: (wide * height) / width }
    }
    const show = (box: { x: number; y: number; width: number; height: number }) => {
      style.left = `${box.x}px`
      style.top = `${box.y}px`
      style.width = `${box.width}px`
      style.height = `${box.height}px`
    }
    followPress(event, {
      move: by => show(placed(by)),
      end(by) {
        if (by.x === 0 && by.y === 0) return
        board.edit(now => updateItem(now, item.id, it => ({ ...it, ...placed(by) })))
      },
      cancel: () => show(item),
    })
  }

  return (
    <figure
      className={classes('board-picture', isSelected && 'is-selected is-scaled')}
      data-id={item.id}
      style={{ left: x, top: y, width, height, ...scaleStyle(viewport, isSelected) }}
      onPointerDown={press}
    >
      <img
        src={board.assetUrl(item.assetId)}
        alt={item.operation || '画布图片'}
        draggable={false}
      />
      {isSelected && crop && (
        <CropFrame
          picture={size}
          frame={crop}
          onChange={next => board.state.setState({ crop: next })}
        />
      )}
      {isSelected && !crop && module === 'expand' && size.width > 0 && (
        <ExpansionFrame item={item} />
      )}
      {isSelected && !crop && module === 'precision' && size.width > 0 && (
        <>
          <SelectionLayer item={item} />
          {editRegions.map(({ id, box }, i) => (
            <span
              key={id}
              className="region-number num"
              style={{
                left: `${(box.x / size.width) * 100}%`,
                top: `${(box.y / size.height) * 100}%`,
                background: regionColour(i),
              }}
            >
              {i + 1}
            </span>
          ))}
          {item.kind === 'material' && (
            <span className="frame-handle" style={{ left: '100%', top: '100%' }} />
          )}
        </>
      )}
    </figure>
  )
}

/** Where a line meets a picture: the middle of one of its sides. */
function endOf(items: readonly BoardItem[], { itemId, side }: BoardConnection['from']) {
  const item = items.find(({ id, visible }) => id === itemId && visible)
  if (!item) return undefined
  const across = { left: 0, right: 1, top: 0.5, bottom: 0.5 }[side]
  const down = { left: 0.5, right: 0.5, top: 0, bottom: 1 }[side]
  return { x: item.x + item.width * across, y: item.y + item.height * down }
}

function Connection({
  connection,
  items,
}: {
  connection: BoardConnection
  items: readonly BoardItem[]
}) {
  const [from, to] = [connection.from, connection.to].map(end => endOf(items, end))
  if (!from || !to) return null
  const bend = (to.x - from.x) / 2
  const path =
    connection.style === 'bezier'
      ? `C${from.x + bend} ${from.y} ${to.x - bend} ${to.y} ${to.x} ${to.y}`
      : connection.style === 'straight'
        ? `L${to.x} ${to.y}`
        : `H${from.x + bend}V${to.y}H${to.x}`
  return <path d={`M${from.x} ${from.y}${path}`} stroke={connection.color} />
}
