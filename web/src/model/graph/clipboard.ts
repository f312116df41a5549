import { indexOf } from '../flow/graph-index'
import { runPrompt } from '../flow/run-inputs'
import { effectiveSelection, selectedGroups } from '../flow/selection'
import { portValue } from '../flow/values'
import { mediaOfKind } from '../models/series'
import { isDisplayKind, mainInputs } from '../nodes/kinds'
import { withData } from '../nodes/node-data'
import { withoutRunState } from '../nodes/run-state'
import type {
  Dataflow,
  DataflowGroup,
  DataflowLink,
  DataflowNode,
  DataflowNote,
  Id,
  Point,
} from '../types'
import { hasRoomFor } from './edit'
import { shownContent } from './links'
import { shiftWithin } from './move'

/** A part of a graph that can be put into another one. */
export interface CopiedPart {
  nodes: DataflowNode[]
  notes: DataflowNote[]
  links: DataflowLink[]
  groups: DataflowGroup[]
}

/** The type under which the clipboard holds the token of the last copy. */
export const clipboardType = 'application/x-lumetra-canvas-selection'

/** The selected nodes and notes with the links between them; undefined when there are none. */
export function copyPart(
  graph: Dataflow,
  selection: Iterable<Id>,
  selectedLinkId?: Id,
): CopiedPart | undefined {
  const ids = effectiveSelection(graph, selection)
  const link = graph.links.find(({ id }) => id === selectedLinkId)
  if (link) ids.add(link.from.nodeId).add(link.to.nodeId)
  const nodes = graph.nodes.filter(({ id }) => ids.has(id))
  const notes = (graph.notes ?? []).filter(({ id }) => ids.has(id))
  if (nodes.length + notes.length === 0) return undefined
  const links = graph.links.filter(({ from, to }) => ids.has(from.nodeId) && ids.has(to.nodeId))
  return { nodes, notes, links, groups: selectedGroups(graph, selection) }
}

/** Nodes whose input stays behind take along what it brings: what a card shows, and the words of a generator. */
export function withShownContent(graph: Dataflow, part: CopiedPart): CopiedPart {
  const index = indexOf(graph)
  const staysBehind = (node: DataflowNode, portIds: readonly string[]) =>
    portIds.some(portId => index.linksInto({ nodeId: node.id, portId }).length > 0) &&
    !part.links.some(({ to }) => to.nodeId === node.id && portIds.includes(to.portId))
  const nodes = part.nodes.map(node => {
    const { kind } = node
    if (isDisplayKind(kind)) {
      return staysBehind(node, mainInputs[kind]) ? withOwnContent(graph, node) : node
    }
    const hasPrompt = mediaOfKind(kind) !== undefined || kind === 'ai-tts'
    return hasPrompt && staysBehind(node, ['prompt', 'text'])
      ? { ...node, prompt: runPrompt(graph, node) }
      : node
  })
  return { ...part, nodes }
}

function withOwnContent(graph: Dataflow, node: DataflowNode): DataflowNode {
  if (node.data?.followInput === false) return node
  const content =
    node.kind === 'text-display'
      ? { prompt: portValue(graph, node.id, 'output').text }
      : shownContent(graph, node)
  return withData(node, { followInput: false }, content)
}

/** Where the next paste goes: each one a little further, by screen pixels. */
export function pasteShift(part: CopiedPart, pastes: number, scale: number): Point {
  const step = (28 * (pastes + 1)) / scale
  return shiftWithin([...part.nodes, ...part.notes], { x: step, y: step })
}

/** Adds a copy under new ids; undefined when it would pass the limits of the canvas. */
export function pastePart(
  graph: Dataflow,
  part: CopiedPart,
  shift: Point,
  newId: () => Id,
): { graph: Dataflow; selection: Id[] } | undefined {
  const { nodes, notes, links, groups } = part
  const more = {
    nodes: nodes.length,
    notes: notes.length,
    links: links.length,
    groups: groups.length,
  }
  if (!hasRoomFor(graph, more)) return undefined

  const ids = new Map([...nodes, ...notes, ...groups].map(({ id }) => [id, newId()]))
  const renamed = (id: Id) => ids.get(id) ?? id
  const place = <T extends Point & { id: Id }>(item: T): T => ({
    ...item,
    id: renamed(item.id),
    x: item.x + shift.x,
    y: item.y + shift.y,
  })
  const pasted = {
    nodes: nodes.map(node => pastedNode(place(withoutRunState(node)), ids)),
    notes: notes.map(place),
    links: links.map(link => ({
      ...link,
      id: newId(),
      from: { ...link.from, nodeId: renamed(link.from.nodeId) },
      to: { ...link.to, nodeId: renamed(link.to.nodeId) },
    })),
    groups: groups.map(group => ({
      ...group,
      id: renamed(group.id),
      memberIds: group.memberIds.filter(id => ids.has(id)).map(renamed),
    })),
  }
  const grouped = new Set(pasted.groups.flatMap(({ memberIds }) => memberIds))
  return {
    graph: {
      ...graph,
      nodes: [...graph.nodes, ...pasted.nodes],
      links: [...graph.links, ...pasted.links],
      ...(notes.length > 0 && { notes: [...(graph.notes ?? []), ...pasted.notes] }),
      ...(groups.length > 0 && { groups: [...(graph.groups ?? []), ...pasted.groups] }),
    },
    selection: [...pasted.nodes, ...pasted.notes, ...pasted.groups]
      .map(({ id }) => id)
      .filter(id => !grouped.has(id)),
  }
}

/** Points a copied node at the copies of the nodes it names. */
function pastedNode(node: DataflowNode, ids: ReadonlyMap<Id, Id>): DataflowNode {
  const data =
    node.data &&
    Object.fromEntries(
      Object.entries(node.data).map(([key, value]) => [key, ids.get(String(value)) ?? value]),
    )
  const copy = data ? { ...node, data } : node
  if (!node.sourceNodeId) return copy
  const sourceNodeId = ids.get(node.sourceNodeId)
  return {
    ...copy,
    sourceNodeId,
    sourceRevision: sourceNodeId ? node.sourceRevision : undefined,
  }
}
