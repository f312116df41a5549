import { selectedGroups } from '../flow/selection'
import { type Axis, alignItems, distributeItems, type Side } from '../geometry/align'
import type { Item } from '../geometry/box'
import { layoutItems, type Measures, withoutCaptions } from '../geometry/items'
import { tidyItems } from '../geometry/tidy'
import type { Dataflow, Id } from '../types'
import { isWithinCanvas, moveItems } from './move'

function selectedItems(graph: Dataflow, selection: Iterable<Id>, measures: Measures): Item[] {
  const selected = new Set(selection)
  const sizes = measures.sizes && withoutCaptions(graph, measures.sizes)
  // Cards that are selected without their group count by themselves.
  const groups = selectedGroups(graph, selected)
  const items = layoutItems({ ...graph, groups }, { ...measures, sizes })
  return items.filter(({ id }) => selected.has(id))
}

export function alignSelection(
  graph: Dataflow,
  selection: Iterable<Id>,
  side: Side,
  measures: Measures = {},
): Dataflow {
  return moveItems(graph, alignItems(selectedItems(graph, selection, measures), side))
}

export function distributeSelection(
  graph: Dataflow,
  selection: Iterable<Id>,
  axis: Axis,
  measures: Measures = {},
): Dataflow {
  return moveItems(graph, distributeItems(selectedItems(graph, selection, measures), axis))
}

/** Nothing moves when something would end outside the canvas. */
export function tidyCanvas(graph: Dataflow, measures?: Measures): Dataflow {
  const tidied = moveItems(graph, tidyItems(graph, layoutItems(graph, measures)))
  return isWithinCanvas(tidied) ? tidied : graph
}
