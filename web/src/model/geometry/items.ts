import { groupsByMember } from '../flow/selection'
import { hasPicture } from '../nodes/kinds'
import type { Box, Dataflow, DataflowGroup, Id } from '../types'
import { boundsOf, type Item } from './box'
import { type CardSizes, cardBox, noteBox, type PictureSizes } from './cards'

export interface Measures {
  sizes?: CardSizes
  pictures?: PictureSizes
}

/** The boxes of all nodes and notes. */
export function contentBoxes(graph: Dataflow, { sizes, pictures }: Measures = {}): Map<Id, Box> {
  const boxes = new Map<Id, Box>()
  for (const node of graph.nodes) boxes.set(node.id, cardBox(graph, node, sizes, pictures))
  for (const note of graph.notes ?? []) boxes.set(note.id, noteBox(note, sizes))
  return boxes
}

/** Undefined for a group with fewer than two members left. */
export function groupFrame(group: DataflowGroup, boxes: ReadonlyMap<Id, Box>): Box | undefined {
  const members = group.memberIds.map(id => boxes.get(id)).filter(box => box !== undefined)
  const bounds = members.length >= 2 ? boundsOf(members) : undefined
  return (
    bounds && {
      x: bounds.x - 18,
      y: bounds.y - 34,
      width: bounds.width + 36,
      height: bounds.height + 52,
    }
  )
}

/** What can be selected and moved: nodes and notes outside groups, then the group frames. */
export function layoutItems(graph: Dataflow, measures?: Measures): Item[] {
  const boxes = contentBoxes(graph, measures)
  const members = groupsByMember(graph)
  const single = [...boxes].filter(([id]) => !members.has(id)).map(([id, box]) => ({ id, ...box }))
  const frames = (graph.groups ?? []).flatMap(group => {
    const frame = groupFrame(group, boxes)
    return frame ? [{ id: group.id, ...frame }] : []
  })
  return [...single, ...frames]
}

/** Sizes for aligning and distributing: image cards count without the caption below the picture. */
export function withoutCaptions(graph: Dataflow, sizes: CardSizes): CardSizes {
  const cut = new Map(sizes)
  for (const { id, kind } of graph.nodes) {
    const size = sizes.get(id)
    if (hasPicture(kind) && size?.pictureHeight)
      cut.set(id, { ...size, height: size.pictureHeight })
  }
  return cut
}
