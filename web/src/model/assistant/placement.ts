import { indexOf } from '../flow/graph-index'
import { boundsOf, type Item } from '../geometry/box'
import { cardBox, pictureRoom } from '../geometry/cards'
import { placeBelow } from '../geometry/free-spot'
import { layoutItems, type Measures } from '../geometry/items'
import { repairGroups } from '../graph/edit'
import { moveItems } from '../graph/move'
import { isDisplayKind } from '../nodes/kinds'
import type { Box, Dataflow, DataflowNode, Id, Point } from '../types'
import { mayRun } from './fit'

/** Between a card and what is made from it, and between two that have nothing to do with each other. */
const [gap, leastGap] = [120, 40]

interface Placing {
  /** The nodes and notes to which the plan gives a place. */
  chosen: readonly Id[]
  run: readonly Id[]
  measures?: Measures
}

/** New cards and notes that stay together as they were laid out. */
interface Part {
  ids: Id[]
  /** The present card beside which they belong. */
  source?: DataflowNode
}

const itemIds = ({ nodes, notes = [] }: Dataflow): Id[] => [...nodes, ...notes].map(({ id }) => id)

const only = (graph: Dataflow, ids: ReadonlySet<Id>): Dataflow =>
  repairGroups({
    ...graph,
    nodes: graph.nodes.filter(({ id }) => ids.has(id)),
    notes: graph.notes?.filter(({ id }) => ids.has(id)),
  })

/** New cards for results stand beside the card that makes them. */
function putResultsBeside(
  graph: Dataflow,
  created: ReadonlySet<Id>,
  { chosen, measures }: Placing,
): Dataflow {
  const { nodes } = indexOf(graph)
  const shifts = new Map<Id, Point>()
  for (const { from, to } of graph.links) {
    const [maker, result] = [nodes.get(from.nodeId), nodes.get(to.nodeId)]
    if (!maker || !result || !created.has(maker.id) || !created.has(result.id)) continue
    if (chosen.includes(result.id) || !mayRun(maker.kind) || !isDisplayKind(result.kind)) continue
    const { x, y, width } = cardBox(graph, maker, measures?.sizes, measures?.pictures)
    shifts.set(result.id, { x: x + width + gap - result.x, y: y - result.y })
  }
  return moveItems(graph, shifts)
}

/** How far each goes to the right so that none lies on another. Models don't know how wide results are. */
function spread(items: readonly Item[]): ReadonlyMap<Id, number> {
  const shifts = new Map<Id, number>()
  const settled: Box[] = []
  let shift = 0
  for (const { id, ...box } of items.toSorted((a, b) => a.x - b.x)) {
    const ends = settled
      .filter(({ y, height }) => y < box.y + box.height && box.y < y + height)
      .map(({ x, width }) => x + width + leastGap)
    shift = Math.max(shift, ...ends.map(end => end - box.x))
    settled.push({ ...box, x: box.x + shift })
    shifts.set(id, shift)
  }
  return shifts
}

/** The new cards that are wired to each other, together. */
function wiredCards(graph: Dataflow, created: ReadonlySet<Id>): Id[][] {
  const seen = new Set<Id>()
  return [...created].flatMap(first => {
    if (seen.has(first)) return []
    const ids = new Set([first])
    // A set also gives what is added on the way.
    for (const id of ids) {
      seen.add(id)
      for (const { from, to } of graph.links) {
        const ends = [from.nodeId, to.nodeId]
        if (ends.includes(id)) for (const end of ends) if (created.has(end)) ids.add(end)
      }
    }
    return [[...ids]]
  })
}

/** The present card whose picture the first of these cards works on. */
function sourceOf(graph: Dataflow, ids: readonly Id[]): DataflowNode | undefined {
  const { nodes } = indexOf(graph)
  const link = graph.links.find(
    ({ from, to }) =>
      ids.includes(to.nodeId) &&
      !ids.includes(from.nodeId) &&
      ['source', 'reference', 'image'].includes(to.portId) &&
      mayRun(nodes.get(to.nodeId)?.kind ?? 'text-display'),
  )
  return link && nodes.get(link.from.nodeId)
}

/** In the order in which they are placed. */
function partsOf(graph: Dataflow, created: ReadonlySet<Id>, chosen: readonly Id[]): Part[] {
  const parts = wiredCards(graph, created)
  const isChosen = (ids: Id[]) => ids.some(id => chosen.includes(id))
  const others = parts
    .filter(ids => !isChosen(ids))
    .map(ids => ({ ids, source: sourceOf(graph, ids) }))
  return [
    { ids: parts.filter(isChosen).flat() },
    ...others.filter(({ source }) => source),
    { ids: others.filter(({ source }) => !source).flatMap(({ ids }) => ids) },
  ].filter(({ ids }) => ids.length > 0)
}

/**
 * Finds room for what a plan adds, with the cards that its runs will need. What works on a present picture stands beside
 * that one, all else stays together; what lies in the way is passed below.
 */
export function placeNewItems(before: Dataflow, after: Dataflow, placing: Placing): Dataflow {
  const { chosen, run, measures } = placing
  const placed = new Set(itemIds(before))
  const created = new Set(itemIds(after).filter(id => !placed.has(id)))
  const laidOut = putResultsBeside(after, created, placing)
  const { nodes } = indexOf(laidOut)
  const hasResult = (id: Id) =>
    laidOut.links.some(
      ({ from, to }) => from.nodeId === id && isDisplayKind(nodes.get(to.nodeId)?.kind ?? 'ai-tts'),
    )
  const withResult = (item: Item): Item =>
    run.includes(item.id) && !hasResult(item.id)
      ? {
          ...item,
          width: item.width + gap + pictureRoom.width,
          height: Math.max(item.height, pictureRoom.height),
        }
      : item

  return partsOf(laidOut, created, chosen).reduce((graph, { ids, source }) => {
    const alone = { ...only(graph, new Set(ids)), groups: [] }
    const items = layoutItems(alone, measures).map(withResult)
    const apart = spread(items)
    const bounds = boundsOf(items.map(item => ({ ...item, x: item.x + (apart.get(item.id) ?? 0) })))
    if (!bounds) return graph
    const beside = source && cardBox(graph, source, measures?.sizes, measures?.pictures)
    const wanted = beside ? { x: beside.x + beside.width + gap, y: beside.y } : {}
    const taken = layoutItems(only(graph, placed), measures).map(withResult)
    const place = placeBelow(taken, { ...bounds, ...wanted })
    for (const id of ids) placed.add(id)
    const shiftOf = (id: Id) => ({
      x: place.x - bounds.x + (apart.get(id) ?? 0),
      y: place.y - bounds.y,
    })
    return moveItems(graph, new Map(ids.map(id => [id, shiftOf(id)])))
  }, laidOut)
}
