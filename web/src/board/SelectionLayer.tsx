import { useEffect, useId, useState } from 'react'
import { updateItem } from '../model/board/board'
import { regionColour } from '../model/board/regions'
import {
  addPath,
  canSelect,
  extendPath,
  leastSide,
  type MaskPath,
  pictureSize,
  selectArea,
} from '../model/board/selection'
import type { BoardItem } from '../model/document/board-schema'
import { boxBetween } from '../model/geometry/box'
import { clamp } from '../model/limits'
import { newId } from '../model/new-id'
import type { Box, Point } from '../model/types'
import { isComposing } from '../ui/keys'
import { useBoardEditor, useBoardState } from './board-editor'
import { pickSubject } from './commands/subjects'
import { followPress } from './drag'

const [white, black] = ['#fff', '#000']
/** On the screen: a shorter drag is a click, and a path that ends as near to its start is closed. */
const [clickReach, closeReach] = [4, 8]

const cornersOf = ({ x, y, width, height }: Box): Point[] => [
  { x, y },
  { x: x + width, y },
  { x: x + width, y: y + height },
  { x, y: y + height },
]

const listed = (points: readonly Point[]) => points.map(({ x, y }) => `${x},${y}`).join(' ')

/** What is selected on a picture, and the tools that change it. */
export function SelectionLayer({ item }: { item: BoardItem }) {
  const board = useBoardEditor()
  const tool = useBoardState(state => state.tool)
  const brush = useBoardState(state => state.brush)
  const maskId = useId()
  const [running, setRunning] = useState<MaskPath | null>(null)
  const { width, height } = pictureSize(item)
  const isSelecting = !['move', 'hand', 'line'].includes(tool) && canSelect(item)

  const keep = (path: MaskPath) =>
    board.edit(now => updateItem(now, item.id, it => addPath(it, path)))
  const closePen = () => {
    if (running && running.points.length >= 3) keep(running)
    setRunning(null)
  }
  useEffect(() => {
    if (tool !== 'pen' || !running) return
    const press = (event: KeyboardEvent) => {
      if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return
      event.stopPropagation()
      event.preventDefault()
      if (event.key === 'Enter') closePen()
      else setRunning(null)
    }
    window.addEventListener('keydown', press, true)
    return () => window.removeEventListener('keydown', press, true)
  })

  const press = (event: React.PointerEvent<SVGSVGElement>) => {
    if (event.button !== 0 || !isSelecting) return
    event.stopPropagation()
    const edges = event.currentTarget.getBoundingClientRect()
    const scale = width / edges.width
    const pointOf = ({ clientX, clientY }: { clientX: number; clientY: number }): Point => ({
      x: clamp((clientX - edges.left) * scale, 0, width),
      y: clamp((clientY - edges.top) * scale, 0, height),
    })
    const start = pointOf(event)
    const isTaking = event.ctrlKey || event.metaKey
    const mode = event.shiftKey ? 'add' : isTaking ? 'subtract' : board.state.getState().mode
    const path = (points: readonly Point[]): MaskPath => ({
      id: newId(),
      mode,
      shape: tool === 'brush' ? 'brush' : 'polygon',
      size: brush,
      points: [...points],
    })

    if (tool === 'pen') {
      const first = running?.points[0]
      const isClosing =
        first && Math.hypot(start.x - first.x, start.y - first.y) < closeReach * scale
      if (isClosing) closePen()
      else
        setRunning(
          running ? { ...running, points: [...extendPath(running.points, start)] } : path([start]),
        )
      return
    }
    const isBox = tool === 'box' || tool === 'subject'
    let points: readonly Point[] = [start]
    followPress(event, {
      move(_, moved) {
        const at = pointOf(moved)
        points = isBox ? cornersOf(boxBetween(start, at)) : extendPath(points, at)
        setRunning(path(points))
      },
      end(by) {
        setRunning(null)
        const isClick = Math.hypot(by.x, by.y) < clickReach
        const area = boxBetween(start, points[2] && isBox ? oppositeOf(points, start) : start)
        if (tool === 'subject') {
          const whole = (point: Point) => ({
            x: Math.min(width - 1, Math.floor(point.x)),
            y: Math.min(height - 1, Math.floor(point.y)),
          })
          pickSubject(board, item, isClick ? whole(start) : wholeBox(area))
        } else if (tool === 'box') {
          if (Math.min(area.width, area.height) < leastSide) return
          if (mode === 'add' && !item.selection) {
            board.edit(now => updateItem(now, item.id, it => selectArea(it, area)))
          } else keep(path(points))
        } else if (tool === 'brush' || points.length >= 3) keep(path(points))
      },
      cancel: () => setRunning(null),
    })
  }

  const paths = item.maskPaths ?? []
  return (
    <svg
      className="board-selection"
      viewBox={`0 0 ${width} ${height}`}
      preserveAspectRatio="none"
      data-selects={isSelecting || undefined}
      aria-hidden="true"
      onPointerDown={press}
    >
      <mask id={maskId} maskUnits="userSpaceOnUse" x="0" y="0" width={width} height={height}>
        {item.rasterMaskAssetId && (
          <image href={board.assetUrl(item.rasterMaskAssetId)} width={width} height={height} />
        )}
        {item.baseSelection && item.selectionBase !== 'empty' && (
          <rect {...item.baseSelection} fill={white} />
        )}
        {paths.map(path => (
          <Path key={path.id} path={path} colour={path.mode === 'add' ? white : black} />
        ))}
      </mask>
      {item.selection && (
        <rect className="film" width={width} height={height} mask={`url(#${maskId})`} />
      )}
      {item.editRegions?.map(({ id, box }, i) => (
        <rect key={id} {...box} className="region" stroke={regionColour(i)} />
      ))}
      {running && (
        <g className="running">
          <Path path={running} colour="currentColor" isOpen={tool === 'pen'} />
        </g>
      )}
    </svg>
  )
}

const oppositeOf = (corners: readonly Point[], start: Point): Point =>
  corners.find(({ x, y }) => x !== start.x && y !== start.y) ?? start

function wholeBox({ x, y, width, height }: Box): Box {
  const [left, top] = [Math.floor(x), Math.floor(y)]
  return {
    x: left,
    y: top,
    width: Math.max(1, Math.floor(x + width) - left),
    height: Math.max(1, Math.floor(y + height) - top),
  }
}

function Path({ path, colour, isOpen }: { path: MaskPath; colour: string; isOpen?: boolean }) {
  const { shape, size, points } = path
  if (shape === 'polygon' && !isOpen) return <polygon points={listed(points)} fill={colour} />
  // A line to its own start is a dab.
  const drawn = points.length > 1 ? points : [points[0], points[0]]
  return (
    <polyline
      points={listed(drawn)}
      fill="none"
      stroke={colour}
      strokeWidth={isOpen ? 2 : size}
      vectorEffect={isOpen ? 'non-scaling-stroke' : undefined}
      strokeLinecap="round"
      strokeLinejoin="round"
    />
  )
}
