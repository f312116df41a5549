import type { BoardConnection, BoardItem, BoardObject } from '../document/board-schema'
import type { Size } from '../geometry/box'
import { type ImportedFile, nodeOfFile } from '../graph/imports'
import { clampPlace } from '../limits'
import { cutText } from '../text'
import type { CanvasDocument, CanvasState, DataflowNode, Id, Point } from '../types'

/** The older board of a canvas: pictures and free objects in the order in which they cover each other. */
export interface Board {
  title: string
  items: BoardItem[]
  objects: BoardObject[]
  connections: BoardConnection[]
}

export const emptyBoard: Board = { title: '', items: [], objects: [], connections: [] }

/** Results come with null for whatever their source did not have. */
const withoutNulls = <Layer>(layers: Record<string, unknown>[] = []): Layer[] =>
  layers.map(
    layer =>
      Object.fromEntries(Object.entries(layer).filter(([, value]) => value !== null)) as Layer,
  )

export const boardOf = ({ title, state }: CanvasDocument): Board => ({
  title,
  items: withoutNulls(state.items),
  objects: withoutNulls(state.objects),
  connections: withoutNulls(state.connections),
})

/** Whether the layer that is stored as selected is still there. */
export function hasSelected({ items, objects = [], dataflow, selectedId }: CanvasState): boolean {
  const { nodes = [], notes = [] } = dataflow ?? {}
  return [...items, ...objects, ...nodes, ...notes].some(({ id }) => id === selectedId)
}

export function withBoard(canvas: CanvasDocument, board: Board): CanvasDocument {
  const { title, ...layers } = board
  const state = { ...canvas.state, ...layers }
  const selectedId = hasSelected(state) ? state.selectedId : null
  return { ...canvas, title, state: { ...state, selectedId } }
}

export const itemOfBoard = ({ items }: Board, id: Id | null): BoardItem | undefined =>
  items.find(item => item.id === id)

export const updateItem = (
  board: Board,
  id: Id,
  change: (item: BoardItem) => BoardItem,
): Board => ({ ...board, items: board.items.map(item => (item.id === id ? change(item) : item)) })

export const updateObject = (
  board: Board,
  id: Id,
  change: (object: BoardObject) => BoardObject,
): Board => ({
  ...board,
  objects: board.objects.map(object => (object.id === id ? change(object) : object)),
})

/** A picture that others were made of stays, so that they keep their origin. */
export const isOrigin = ({ items }: Board, id: Id): boolean =>
  items.some(({ sourceId }) => sourceId === id)

export function removeLayers(board: Board, ids: ReadonlySet<Id>): Board {
  const isGone = (id?: Id) => id !== undefined && ids.has(id) && !isOrigin(board, id)
  const kept = <Layer extends { id: Id; parentId?: Id }>(layers: Layer[]): Layer[] =>
    layers
      .filter(({ id }) => !isGone(id))
      .map(layer => (isGone(layer.parentId) ? { ...layer, parentId: undefined } : layer))
  return {
    ...board,
    items: kept(board.items),
    objects: kept(board.objects),
    connections: board.connections.filter(
      ({ from, to }) => !isGone(from.itemId) && !isGone(to.itemId),
    ),
  }
}

/** Moves a picture one step up or down among those that cover each other. */
export function raiseItem(board: Board, id: Id, step: 1 | -1): Board {
  const items = [...board.items]
  const from = items.findIndex(item => item.id === id)
  const to = from + step
  if (from < 0 || !items[to]) return board
  ;[items[from], items[to]] = [items[to], items[from]]
  return { ...board, items }
}

const widest = 900

/** An uploaded picture around a point, with the card that shows it in the graph. */
export function uploadedItem(
  file: ImportedFile & Size,
  id: Id,
  middle: Point,
): { item: BoardItem; node: DataflowNode } {
  const width = Math.min(widest, file.width)
  const height = (width * file.height) / file.width
  const place = clampPlace({ x: middle.x - width / 2, y: middle.y - height / 2 })
  const { assetId, width: sourceWidth, height: sourceHeight } = file
  const item: BoardItem = {
    ...{ id, assetId, kind: 'image', ...place, width, height, visible: true },
    ...{ sourceWidth, sourceHeight },
  }
  return { item, node: nodeOfFile(file, id, place) }
}

/** The first picture of a canvas gives it its name. */
export function addItem(board: Board, item: BoardItem, fileName = ''): Board {
  const name = board.items.length === 0 ? fileName.replace(/\.[^.]+$/, '').trim() : ''
  return {
    ...board,
    title: cutText(name, 120) || board.title,
    items: [...board.items, item],
  }
}

/** What was cut out of a picture along its selection, where it lay. */
export function extractedItem(
  source: BoardItem,
  id: Id,
  { assetId, width: sourceWidth, height: sourceHeight }: { assetId: Id } & Size,
): BoardItem {
  const { selection, sourceWidth: whole = source.width } = source
  const origin = selection ?? { x: 0, y: 0, width: sourceWidth, height: sourceHeight }
  const scale = source.width / whole
  return {
    id,
    assetId,
    kind: 'material',
    x: source.x + origin.x * scale,
    y: source.y + origin.y * scale,
    width: origin.width * scale,
    height: origin.height * scale,
    visible: true,
    sourceWidth,
    sourceHeight,
    sourceId: source.id,
    originSelection: origin,
  }
}
