import { sameBox, samePoint } from '../model/geometry/box'
import { cardBox, cardWidth, estimatedHeight, noteReach, portRows } from '../model/geometry/cards'
import { contentBoxes, groupFrame, type Measures } from '../model/geometry/items'
import { portPoints, type ShownPort, shownPorts } from '../model/geometry/ports'
import { wirePath } from '../model/geometry/wires'
import { groupLabel } from '../model/graph/groups'
import { CanvasLimits } from '../model/limits'
import { isMediaKind, isRemovedKind } from '../model/nodes/kinds'
import { reuseEqual } from '../model/reuse'
import type {
  Box,
  Dataflow,
  DataflowGroup,
  DataflowLink,
  DataflowNode,
  Id,
  Point,
} from '../model/types'

export interface PlacedPort extends ShownPort {
  /** Below the card's upper edge. */
  top: number
}

export interface SceneCard {
  node: DataflowNode
  width: number
  /** Undefined where the content alone decides. */
  minHeight?: number
  ports: readonly PlacedPort[]
}

export interface SceneWire {
  link: DataflowLink
  path: string
  output: Point
  input: Point
  source: Box
  target: Box
}

export interface SceneGroup {
  group: DataflowGroup
  frame: Box
  label: string
  /** What is free above the frame. */
  room: number
}

/** Where everything stands. What did not change since the scene before is the same object. */
export interface Scene {
  graph: Dataflow
  /** The boxes of nodes and notes. */
  boxes: ReadonlyMap<Id, Box>
  cards: ReadonlyMap<Id, SceneCard>
  wires: ReadonlyMap<Id, SceneWire>
  groups: readonly SceneGroup[]
}

function minHeightOf(node: DataflowNode, ports: readonly ShownPort[]): number | undefined {
  const isFixed = node.collapsed || node.kind === 'mask-editor' || isMediaKind(node.kind)
  return isFixed ? estimatedHeight(node, portRows(ports)) : undefined
}

/** Compared by hand: it happens for every port on the canvas after each edit. */
const samePort = (a: PlacedPort, b: PlacedPort) =>
  a.id === b.id &&
  a.top === b.top &&
  a.connected === b.connected &&
  a.inactive === b.inactive &&
  a.type === b.type &&
  a.label === b.label

const samePorts = (a: readonly PlacedPort[], b: readonly PlacedPort[]) =>
  a.length === b.length && a.every((port, index) => samePort(port, b[index]))

function sceneCard(
  graph: Dataflow,
  node: DataflowNode,
  box: Box,
  { sizes, pictures }: Measures,
  protocol: string | undefined,
  before: SceneCard | undefined,
): SceneCard {
  const shown = shownPorts(graph, node, protocol)
  const points = portPoints(node, shown, box, sizes?.get(node.id)?.pictureHeight)
  const placed = shown.map(port => ({ ...port, top: (points.get(port.id)?.y ?? box.y) - box.y }))
  const width = cardWidth(graph, node, pictures)
  const ports = before && samePorts(before.ports, placed) ? before.ports : placed
  if (before?.node === node && before.width === width && before.ports === ports) return before
  return { node, width, minHeight: minHeightOf(node, ports), ports }
}

export function portPlace(card: SceneCard, portId: string, box: Box): Point | undefined {
  const port = card.ports.find(({ id }) => id === portId)
  if (!port) return undefined
  return { x: port.direction === 'input' ? box.x : box.x + box.width, y: box.y + port.top }
}

/** The wire of a link between cards at these places; undefined when it ends at nothing that is shown. */
export function sceneWire(
  { graph, cards }: Pick<Scene, 'graph' | 'cards'>,
  boxOf: (nodeId: Id) => Box | undefined,
  link: DataflowLink,
  before?: SceneWire,
): SceneWire | undefined {
  const [from, to] = [cards.get(link.from.nodeId), cards.get(link.to.nodeId)]
  const [source, target] = [boxOf(link.from.nodeId), boxOf(link.to.nodeId)]
  if (!from || !to || !source || !target) return undefined
  const output = portPlace(from, link.from.portId, source)
  const input = portPlace(to, link.to.portId, target)
  if (!output || !input) return undefined
  const isSame =
    before &&
    samePoint(before.output, output) &&
    samePoint(before.input, input) &&
    sameBox(before.source, source) &&
    sameBox(before.target, target)
  if (isSame) return before.link === link ? before : { ...before, link }
  const path = wirePath(graph.wireStyle, output, input, source, target)
  return { link, path, output, input, source, target }
}

/** How much is free above a group. From afar its name stands there. */
function roomAbove(frame: Box, boxes: Iterable<Box>): number {
  let room: number = CanvasLimits.size
  for (const { x, y, width, height } of boxes) {
    const isAbove = y < frame.y && x < frame.x + frame.width && x + width > frame.x
    if (isAbove) room = Math.min(room, Math.max(0, frame.y - y - height))
  }
  return room
}

export function buildScene(
  graph: Dataflow,
  measures: Measures,
  protocolOf: (node: DataflowNode) => string | undefined,
  before?: Scene,
): Scene {
  const boxes = contentBoxes(graph, measures)
  const cards = new Map<Id, SceneCard>()
  for (const node of graph.nodes) {
    if (isRemovedKind(node.kind)) continue
    const box = boxes.get(node.id) ?? cardBox(graph, node)
    const known = before?.cards.get(node.id)
    cards.set(node.id, sceneCard(graph, node, box, measures, protocolOf(node), known))
  }

  const knownWires = before?.graph.wireStyle === graph.wireStyle ? before?.wires : undefined
  const wires = new Map<Id, SceneWire>()
  for (const link of graph.links) {
    const known = knownWires?.get(link.id)
    const wire = sceneWire({ graph, cards }, id => boxes.get(id), link, known)
    if (wire) wires.set(link.id, wire)
  }

  const written = new Map(boxes)
  for (const note of graph.notes ?? []) {
    const box = boxes.get(note.id)
    if (box) written.set(note.id, { ...box, width: noteReach(note) })
  }
  const groups = (graph.groups ?? []).flatMap(group => {
    const frame = groupFrame(group, boxes)
    if (!frame) return []
    return [
      { group, frame, label: groupLabel(graph, group), room: roomAbove(frame, written.values()) },
    ]
  })
  return { graph, boxes, cards, wires, groups: reuseEqual(before?.groups, groups) }
}
