import { indexOf } from '../flow/graph-index'
import { boundsOf } from '../geometry/box'
import { cardBox, pictureRoom } from '../geometry/cards'
import { placeBelow } from '../geometry/free-spot'
import { layoutItems, type Measures } from '../geometry/items'
import { repairGroups } from '../graph/edit'
import { moveItems } from '../graph/move'
import { isDisplayKind } from '../nodes/kinds'
import type { Box, Dataflow, DataflowNode, Id, Point } from '../types'
import { mayRun } from './fit'

const gap = 120

interface Placing {
  /** The nodes and notes to which the plan gives a place. */
  chosen: readonly Id[]
  run: readonly Id[]
  measures?: Measures
}

const itemIds = ({ nodes, notes = [] }: Dataflow): Id[] => [...nodes, ...notes].map(({ id }) => id)

/** The cards that are wired to each other, together. */
function wiredParts(graph: Dataflow, ids: ReadonlySet<Id>): Id[][] {
  const seen = new Set<Id>()
  return [...ids].flatMap(first => {
    if (seen.has(first)) return []
    const part = new Set([first])
    // A set also gives what is added on the way.
    for (const id of part) {
      for (const { from, to } of graph.links) {
        const other = from.nodeId === id ? to.nodeId : to.nodeId === id ? from.nodeId : undefined
        if (other && ids.has(other)) part.add(other)
      }
    }
    for (const id of part) seen.add(id)
    return [[...part]]
  })
}

/** The present picture that these cards begin with. */
function sourceOf(graph: Dataflow, part: readonly Id[], created: ReadonlySet<Id>) {
  const index = indexOf(graph)
  const sources = part
    .filter(id => mayRun(index.nodes.get(id)?.kind ?? 'text-display'))
    .flatMap(nodeId => ['source', 'reference', 'image'].map(portId => ({ nodeId, portId })))
    .flatMap(port => index.linksInto(port))
  const link = sources.find(({ from }) => !created.has(from.nodeId))
  return link && index.nodes.get(link.from.nodeId)
}

/** New cards for results stand beside the card that makes them. */
function putResultsBeside(
  graph: Dataflow,
  created: ReadonlySet<Id>,
  chosen: readonly Id[],
  boxOf: (node: DataflowNode) => Box,
): Dataflow {
  const { nodes } = indexOf(graph)
  const shifts = new Map<Id, Point>()
  for (const { from, to } of graph.links) {
    const [maker, result] = [nodes.get(from.nodeId), nodes.get(to.nodeId)]
    if (!maker || !result || !created.has(maker.id) || !created.has(result.id)) continue
    if (chosen.includes(result.id) || !mayRun(maker.kind) || !isDisplayKind(result.kind)) continue
    const { x, y, width } = boxOf(maker)
    shifts.set(result.id, { x: x + width + gap - result.x, y: y - result.y })
  }
  return moveItems(graph, shifts)
}

/**
 * Finds room for what a plan adds, with the cards that its runs will need. What works on a present picture stands beside
 * that one; all else stays together as it was laid out.
 */
export function placeNewItems(
  before: Dataflow,
  after: Dataflow,
  { chosen, run, measures }: Placing,
): Dataflow {
  const present = new Set(itemIds(before))
  const created = new Set(itemIds(after).filter(id => !present.has(id)))
  const boxOf = (node: DataflowNode) => cardBox(after, node, measures?.sizes, measures?.pictures)
  let graph = putResultsBeside(after, created, chosen, boxOf)

  const withResult = ({ id, ...box }: Box & { id: Id }): Box =>
    run.includes(id)
      ? {
          ...box,
          width: box.width + gap + pictureRoom.width,
          height: Math.max(box.height, pictureRoom.height),
        }
      : box
  const parts = wiredParts(graph, created).map(ids => {
    const isChosen = ids.some(id => chosen.includes(id))
    return { ids, isChosen, source: isChosen ? undefined : sourceOf(graph, ids, created) }
  })
  const together = (isChosen: boolean) => ({
    ids: parts.filter(part => !part.source && part.isChosen === isChosen).flatMap(({ ids }) => ids),
    source: undefined,
  })
  const waiting = new Set(created)
  for (const { ids, source } of [
    together(true),
    ...parts.filter(part => part.source),
    together(false),
  ]) {
    const isHere = ({ id }: { id: Id }) => ids.includes(id)
    const alone = { ...graph, groups: [] }
    const bounds = boundsOf(layoutItems(alone, measures).filter(isHere).map(withResult))
    if (!bounds) continue
    const isPlaced = ({ id }: { id: Id }) => !waiting.has(id)
    const others = repairGroups({
      ...graph,
      nodes: graph.nodes.filter(isPlaced),
      notes: graph.notes?.filter(isPlaced),
    })
    const beside = source && boxOf(source)
    const wanted = beside ? { x: beside.x + beside.width + gap, y: beside.y } : bounds
    const place = placeBelow(layoutItems(others, measures), { ...bounds, x: wanted.x, y: wanted.y })
    const shift = { x: place.x - bounds.x, y: place.y - bounds.y }
    graph = moveItems(graph, new Map(ids.map(id => [id, shift])))
    for (const id of ids) waiting.delete(id)
  }
  return graph
}
