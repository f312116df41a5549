import type { Size } from '../../model/geometry/box'
import { newId } from '../../model/new-id'
import type { DataflowNode, Id, NodeSelection } from '../../model/types'
import { combineMasks, type Mask, selectedBox } from '../../pixels/mask'

export const maxSelections = 24

const longestSide = 1600

/** One of the selections that are worked on. */
export interface WorkingSelection {
  id: Id
  name: string
  /** Once it was drawn on; else it is what the node has published. */
  mask?: Mask
}

export interface MaskWork {
  active: Id
  selections: readonly WorkingSelection[]
}

/** What a stroke does to the selection that was there. */
export type Joining = 'replace' | 'add' | 'subtract'

/** Selections are drawn at this size of the picture, and enlarged when they are published. */
export function workingSize({ width, height }: Size): Size {
  const scale = Math.min(1, longestSide / Math.max(width, height))
  const side = (length: number) => Math.max(1, Math.round(length * scale))
  return { width: side(width), height: side(height) }
}

/** What a node has published of this picture. */
export const publishedOf = ({ selections = [] }: DataflowNode, sourceId: Id): NodeSelection[] =>
  selections.filter(({ sourceAssetId }) => sourceAssetId === sourceId)

const numbered = (number: number): WorkingSelection => ({ id: newId(), name: `选区 ${number}` })

export function beginWork(node: DataflowNode, sourceId: Id): MaskWork {
  const published = publishedOf(node, sourceId).map(({ id, name }) => ({ id, name }))
  const selections = published.length > 0 ? published : [numbered(1)]
  const active = selections.find(({ id }) => id === node.publishedSelectionId) ?? selections[0]
  return { active: active.id, selections }
}

export function addSelection({ selections }: MaskWork): MaskWork {
  const added = numbered(selections.length + 1)
  return { active: added.id, selections: [...selections, added] }
}

export function removeActive({ active, selections }: MaskWork): MaskWork {
  const rest = selections.filter(({ id }) => id !== active)
  return { active: rest[0].id, selections: rest }
}

export const withMask = ({ active, selections }: MaskWork, mask: Mask): MaskWork => ({
  active,
  selections: selections.map(item => (item.id === active ? { ...item, mask } : item)),
})

/** The selection joined with what was drawn; the same one when nothing was. */
export function joined(mask: Mask, drawn: Mask, joining: Joining): Mask {
  if (!selectedBox(drawn)) return mask
  if (joining === 'replace') return drawn
  return combineMasks(mask, drawn, joining)
}
