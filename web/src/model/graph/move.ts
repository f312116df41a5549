import { groupsByMember } from '../flow/selection'
import { boundsOf } from '../geometry/box'
import { CanvasLimits, clamp } from '../limits'
import type { Dataflow, Id, Point } from '../types'

/** The part of a shift that keeps all these places on the canvas. */
export function shiftWithin(places: readonly Point[], shift: Point): Point {
  const bounds = boundsOf(places.map(({ x, y }) => ({ x, y, width: 0, height: 0 })))
  if (!bounds) return shift
  const limit = CanvasLimits.coordinate
  const right = Math.max(...places.map(({ x }) => x))
  const bottom = Math.max(...places.map(({ y }) => y))
  return {
    x: clamp(shift.x, Math.min(0, -limit - bounds.x), Math.max(0, limit - right)),
    y: clamp(shift.y, Math.min(0, -limit - bounds.y), Math.max(0, limit - bottom)),
  }
}

/** Moves nodes and notes by the shift of their own id, else by that of their group. */
export function moveItems(graph: Dataflow, shifts: ReadonlyMap<Id, Point>): Dataflow {
  const members = groupsByMember(graph)
  let moved = false
  const move = <T extends Point & { id: Id }>(item: T): T => {
    const shift = shifts.get(item.id) ?? shifts.get(members.get(item.id)?.id ?? '')
    if (!shift || (shift.x === 0 && shift.y === 0)) return item
    moved = true
    return { ...item, x: item.x + shift.x, y: item.y + shift.y }
  }
  const nodes = graph.nodes.map(move)
  const notes = graph.notes?.map(move)
  return moved ? { ...graph, nodes, ...(notes && { notes }) } : graph
}

export function isWithinCanvas(graph: Dataflow): boolean {
  return [...graph.nodes, ...(graph.notes ?? [])].every(
    ({ x, y }) => Math.max(Math.abs(x), Math.abs(y)) <= CanvasLimits.coordinate,
  )
}
