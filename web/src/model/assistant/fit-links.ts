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

/** What films take only in a mode of their own; nothing is led there that was not meant to go there. */
const special: ReadonlySet<string> = new Set(['last-frame', 'reference-images', 'reference-videos'])

/**
 * The wire with ports that fit each other. One end of it stays as it is named, and the other card must have a single port
 * that fits; undefined when none or several do.
 */
export function fitWire(graph: Dataflow, { from, to }: Wire): Wire | undefined {
  const outputs = portsFor(graph, from.nodeId, 'output')
  const inputs = portsFor(graph, to.nodeId, 'input')
  const fits = (id: string) => id === to.portId || !special.has(id)
  const wires = outputs.flatMap(output =>
    inputs
      .filter(({ id, type }) => typesCompatible(output.type, type) && fits(id))
      .map(input => ({ from: { ...from, portId: output.id }, to: { ...to, portId: input.id } })),
  )
  const asBegun = wires.filter(wire => wire.from.portId === from.portId)
  const asEnded = wires.filter(wire => wire.to.portId === to.portId)
  const exact = asBegun.find(wire => wire.to.portId === to.portId)
  const hasPort = [...outputs, ...inputs].some(({ id }) => id === from.portId || id === to.portId)
  // An input says more of what is meant than an output.
  const choices = hasPort ? [asEnded, asBegun] : [wires]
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
  const usual = takes.filter(({ id }) => !special.has(id))
  const input =
    takes.find(({ id }) => id === to.portId) ?? (usual.length === 1 ? usual[0] : undefined)
  if (!gives || !input) return undefined
  const shown = withEmptyResult(graph, from.nodeId, { nodeId: newId(), linkId: newId() })
  const display = shown.links.find(
    link =>
      link.from.nodeId === from.nodeId &&
      indexOf(shown).nodes.get(link.to.nodeId)?.kind === 'image-display',
  )
  if (!display) return undefined
  const wire = {
    from: { nodeId: display.to.nodeId, portId: 'output' },
    to: { nodeId: to.nodeId, portId: input.id },
  }
  return { graph: shown, wire }
}
