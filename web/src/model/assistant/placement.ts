import { indexOf } from '../flow/graph-index'
import { cardBox } from '../geometry/cards'
import { findFreeSpot } from '../geometry/free-spot'
import { layoutItems, type Measures } from '../geometry/items'
import { repairGroups, updateNode } from '../graph/edit'
import { isImageKind } from '../nodes/kinds'
import type { Dataflow, DataflowNode, Id } from '../types'

const gap = 120
const leastHeight = 520

/** The node that a picture node works on. */
function sourceOf(graph: Dataflow, nodeId: Id): DataflowNode | undefined {
  const index = indexOf(graph)
  const [link] = ['source', 'reference'].flatMap(portId => index.linksInto({ nodeId, portId }))
  return link && index.nodes.get(link.from.nodeId)
}

function resultOf(graph: Dataflow, nodeId: Id, movable: ReadonlySet<Id>): DataflowNode | undefined {
  const index = indexOf(graph)
  return index
    .linksFrom({ nodeId, portId: 'images' })
    .map(({ to }) => index.nodes.get(to.nodeId))
    .find(node => node?.kind === 'image-display' && movable.has(node.id))
}

/** Puts a picture node and its result to the right of the picture that it works on. */
function placeBeside(
  graph: Dataflow,
  node: DataflowNode,
  source: DataflowNode,
  movable: ReadonlySet<Id>,
  measures?: Measures,
): Dataflow {
  const result = resultOf(graph, node.id, movable)
  const others = repairGroups({
    ...graph,
    nodes: graph.nodes.filter(({ id }) => id !== node.id && id !== result?.id),
  })
  const boxOf = (item: DataflowNode) => cardBox(graph, item, measures?.sizes, measures?.pictures)
  const own = boxOf(node)
  const besideSource = boxOf(source)
  const wanted = {
    x: besideSource.x + besideSource.width + gap,
    y: besideSource.y,
    width: own.width + (result ? gap + boxOf(result).width : 0),
    height: Math.max(leastHeight, own.height),
  }
  const place = findFreeSpot(layoutItems(others, measures), wanted, wanted.x)
  const moved = updateNode(graph, node.id, item => ({ ...item, ...place }))
  if (!result) return moved
  const beside = { x: place.x + own.width + gap, y: place.y }
  return updateNode(moved, result.id, item => ({ ...item, ...beside }))
}

/** Places new picture nodes beside what they work on. `movable` are the new nodes without a place of their own. */
export function placeNewNodes(
  graph: Dataflow,
  movable: ReadonlySet<Id>,
  measures?: Measures,
): Dataflow {
  let placed = graph
  for (const id of movable) {
    const node = indexOf(placed).nodes.get(id)
    const source = node && isImageKind(node.kind) ? sourceOf(placed, id) : undefined
    if (node && source) placed = placeBeside(placed, node, source, movable, measures)
  }
  return placed
}
