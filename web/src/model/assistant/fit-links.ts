import { indexOf } from '../flow/graph-index'
import { typesCompatible } from '../flow/links'
import { withEmptyResult } from '../graph/results'
import { type Port, portsOf } from '../nodes/kinds'
import type { Dataflow, Id, PortRef } from '../types'

export interface Wire {
  from: PortRef
  to: PortRef
}

const portsFor = (graph: Dataflow, nodeId: Id, direction: Port['direction']): Port[] => {
  const node = indexOf(graph).nodes.get(nodeId)
  return node ? portsOf(node).filter(port => port.direction === direction) : []
}

/**
 * The wire with ports that fit each other. One end of it stays as it is named, and the other card must have a single port
 * that fits; undefined when none or several do.
 */
export function fitWire(graph: Dataflow, { from, to }: Wire): Wire | undefined {
  const outputs = portsFor(graph, from.nodeId, 'output')
  const inputs = portsFor(graph, to.nodeId, 'input')
  const wires = outputs.flatMap(output =>
    inputs
      .filter(input => typesCompatible(output.type, input.type))
      .map(input => ({ from: { ...from, portId: output.id }, to: { ...to, portId: input.id } })),
  )
  const asBegun = wires.filter(wire => wire.from.portId === from.portId)
  const asEnded = wires.filter(wire => wire.to.portId === to.portId)
  const exact = asBegun.find(wire => wire.to.portId === to.portId)
  const hasPort = [...outputs, ...inputs].some(({ id }) => id === from.portId || id === to.portId)
  const choices = hasPort ? [asBegun, asEnded] : [wires]
  return exact ?? choices.find(({ length }) => length === 1)?.[0]
}

/**
 * Generated pictures are several, and a film begins with one: the card that shows them gives it on. One is made when there
 * is none yet. Undefined when the wire means something else.
 */
export function wireThroughDisplay(
  graph: Dataflow,
  { from, to }: Wire,
  newId: () => Id,
): { graph: Dataflow; wire: Wire } | undefined {
  const gives = portsFor(graph, from.nodeId, 'output').some(({ type }) => type === 'Images')
  const takes = portsFor(graph, to.nodeId, 'input').filter(({ type }) => type === 'Image')
  if (!gives || takes.length !== 1) return undefined
  const shown = withEmptyResult(graph, from.nodeId, { nodeId: newId(), linkId: newId() })
  const display = shown.links.find(
    link =>
      link.from.nodeId === from.nodeId &&
      indexOf(shown).nodes.get(link.to.nodeId)?.kind === 'image-display',
  )
  if (!display) return undefined
  const wire = {
    from: { nodeId: display.to.nodeId, portId: 'output' },
    to: { nodeId: to.nodeId, portId: takes[0].id },
  }
  return { graph: shown, wire }
}
