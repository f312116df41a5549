import { groupsByMember } from '../flow/selection'
import { CanvasLimits } from '../limits'
import type { Dataflow, Id, Point } from '../types'
import type { Shifts } from './align'
import { boundsOf, type Item, type Size } from './box'

const gapX = 132
const gapY = 112

type Edges = ReadonlyMap<Id, ReadonlySet<Id>>

/** For each item the items that feed it. */
function feeders(graph: Dataflow, items: readonly Item[]): Edges {
  const members = groupsByMember(graph)
  const itemOf = (nodeId: Id) => members.get(nodeId)?.id ?? nodeId
  const edges = new Map(items.map(({ id }) => [id, new Set<Id>()]))
  for (const { from, to } of graph.links) {
    const [source, target] = [itemOf(from.nodeId), itemOf(to.nodeId)]
    if (source !== target && edges.has(source)) edges.get(target)?.add(source)
  }
  return edges
}

/** Items that hang together by links, in the order of their first one. */
function components(items: readonly Item[], edges: Edges): Item[][] {
  const joined = new Map(items.map(({ id }) => [id, new Set(edges.get(id))]))
  for (const [id, sources] of edges) for (const source of sources) joined.get(source)?.add(id)
  const left = new Set(items.map(({ id }) => id))
  return items.flatMap(first => {
    if (!left.delete(first.id)) return []
    const reached = new Set([first.id])
    for (const id of reached) {
      for (const next of joined.get(id) ?? []) if (left.delete(next)) reached.add(next)
    }
    return [items.filter(({ id }) => reached.has(id))]
  })
}

interface Block extends Size {
  places: Map<Id, Point>
}

/** Columns from left to right, each holding what the ones before it feed. */
function layOut(items: readonly Item[], edges: Edges): Block {
  const places = new Map<Id, Point>()
  let rest = [...items]
  let [x, height] = [0, 0]
  while (rest.length > 0) {
    const waiting = new Set(rest.map(({ id }) => id))
    const free = rest.filter(({ id }) =>
      [...(edges.get(id) ?? [])].every(from => !waiting.has(from)),
    )
    const column = free.length > 0 ? free : rest.slice(0, 1)
    let y = 0
    for (const item of column) {
      places.set(item.id, { x, y })
      y += item.height + gapY
    }
    height = Math.max(height, y - gapY)
    x += Math.max(...column.map(({ width }) => width)) + gapX
    rest = rest.filter(({ id }) => !places.has(id))
  }
  return { places, width: x - gapX, height }
}

/** Lays the whole canvas out along its links, from the top left corner of what is there. */
export function tidyItems(graph: Dataflow, items: readonly Item[]): Shifts {
  const shifts: Shifts = new Map()
  const bounds = boundsOf(items)
  if (!bounds || items.length < 2) return shifts
  const ordered = items.toSorted((a, b) => a.y - b.y || a.x - b.x)
  const edges = feeders(graph, ordered)
  const blocks = components(ordered, edges)
    .toSorted((a, b) => b.length - a.length)
    .map(component => layOut(component, edges))

  const area = blocks.reduce((sum, { width, height }) => sum + (width + gapX) * (height + gapY), 0)
  const rowWidth = Math.max(...blocks.map(({ width }) => width), Math.sqrt(area * 1.65))
  const byId = new Map(items.map(item => [item.id, item]))
  const left = Math.min(bounds.x, CanvasLimits.coordinate - rowWidth)
  let [x, y, rowHeight] = [0, 0, 0]
  for (const block of blocks) {
    if (x > 0 && x + block.width > rowWidth) {
      y += rowHeight + gapY
      x = 0
      rowHeight = 0
    }
    for (const [id, place] of block.places) {
      const item = byId.get(id) as Item
      const shift = { x: left + x + place.x - item.x, y: bounds.y + y + place.y - item.y }
      if (shift.x !== 0 || shift.y !== 0) shifts.set(id, shift)
    }
    x += block.width + gapX
    rowHeight = Math.max(rowHeight, block.height)
  }
  return shifts
}
