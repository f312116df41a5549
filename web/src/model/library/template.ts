import { indexOf } from '../flow/graph-index'
import { selectedGroups } from '../flow/selection'
import { activeIndexIn, mainLinks } from '../flow/values'
import { boundsOf } from '../geometry/box'
import { type CopiedPart, copyPart, pastePart, withShownContent } from '../graph/clipboard'
import { groupLabel } from '../graph/groups'
import { shiftWithin } from '../graph/move'
import { isDisplayKind } from '../nodes/kinds'
import type { Dataflow, DataflowNode, Id, Point, WireStyle } from '../types'

/** A part of a canvas, or all of it, that can be published and put into other canvases. */
export interface CanvasTemplate extends CopiedPart {
  wireStyle?: WireStyle
}

/** All notes count as one line high: nobody has measured those of a template. */
const noteHeight = 32

/** Without a selection of the whole canvas. Undefined when there is nothing in it. */
export function templateFromSelection(
  graph: Dataflow,
  selection?: Iterable<Id>,
): CanvasTemplate | undefined {
  const { nodes, links, notes = [], groups = [], wireStyle } = graph
  if (!selection) {
    return nodes.length + notes.length > 0 ? { nodes, links, notes, groups, wireStyle } : undefined
  }
  const part = copyPart(graph, selection)
  return part && { ...withShownContent(graph, part), wireStyle }
}

/** Undefined unless just one group is selected. */
export function templateFromGroup(
  graph: Dataflow,
  selection: Iterable<Id>,
): CanvasTemplate | undefined {
  const groups = selectedGroups(graph, selection)
  const part = groups.length === 1 ? copyPart(graph, [groups[0].id]) : undefined
  if (!part) return undefined
  const [group] = groups
  const title = groupLabel(graph, group)

  const index = indexOf(graph)
  const inside = new Set(part.nodes.map(({ id }) => id))
  const nodes = part.nodes.map(node => {
    const isFedFromOutside =
      isDisplayKind(node.kind) &&
      node.data?.followInput === true &&
      mainLinks(index, node).some(({ from }) => !inside.has(from.nodeId))
    // It fills again from what it is wired to next.
    return isFedFromOutside ? withoutContent(node) : node
  })
  return { ...part, nodes, groups: [{ ...group, title }], wireStyle: graph.wireStyle }
}

function withoutContent(node: DataflowNode): DataflowNode {
  const { assetId, assetIds, imageVersions, prompt, ...rest } = node
  return rest
}

/** Adds a template with its middle at `point`; undefined when it would pass the limits of the canvas. */
export function insertTemplate(
  graph: Dataflow,
  template: CanvasTemplate,
  point: Point,
  newId: () => Id,
): { graph: Dataflow; selection: Id[] } | undefined {
  const items = [
    ...template.nodes,
    ...template.notes.map(note => ({ ...note, height: noteHeight })),
  ]
  const bounds = boundsOf(items)
  if (!bounds) return undefined
  const shift = {
    x: point.x - bounds.x - bounds.width / 2,
    y: point.y - bounds.y - bounds.height / 2,
  }
  return pastePart(graph, template, shiftWithin(items, shift), newId)
}

/** The picture or film that a node shows, if it shows one. */
export function mediaOf(node: DataflowNode): { assetId: Id; isVideo: boolean } | undefined {
  const { kind, assetIds = [], data } = node
  const assetId = assetIds[activeIndexIn(node, assetIds)] ?? node.assetId
  const is = (type: string) => kind.includes(type) || String(data?.mimeType).startsWith(`${type}/`)
  const isVideo = is('video')
  return assetId && (isVideo || is('image')) ? { assetId, isVideo } : undefined
}
