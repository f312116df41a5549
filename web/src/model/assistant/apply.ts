import { indexOf } from '../flow/graph-index'
import { checkLink, linkFaults } from '../flow/links'
import type { Measures } from '../geometry/items'
import { hasRoomFor, mapNodes, markStale, updateNode } from '../graph/edit'
import { connect, removeLinks } from '../graph/links'
import { isWithinCanvas } from '../graph/move'
import { removeItems } from '../graph/remove'
import { dataText, withData } from '../nodes/node-data'
import { reuseEqual } from '../reuse'
import type { Dataflow, DataflowLink, Id, Point, PortRef } from '../types'
import { applyGroups, applyNotes } from './apply-items'
import { applyNodes, isBusy } from './apply-nodes'
import { heedPrompts, withNewWords } from './apply-prompts'
import { prepareRuns } from './apply-runs'
import { pretendToCrop, withCrops } from './crops'
import { fitWire, type Wire, wireThroughDisplay } from './fit-links'
import type { OfferedModels } from './offered-models'
import { placeNewItems } from './placement'
import type { WorkflowLink, WorkflowNode, WorkflowReply } from './reply'

export interface ApplyOptions {
  offered: OfferedModels
  /** Where new nodes go that have no place of their own. */
  origin: Point
  newId: () => Id
  measures?: Measures
}

export interface AppliedWorkflow {
  graph: Dataflow
  /** The nodes to run, one after another. */
  run: Id[]
  created: Id[]
  changes: Changes
  /** A wire got other ends than the reply names. */
  isRewired: boolean
}

/** How many cards and wires get something new, but for the cards of results and what is deleted with a card. */
interface Changes {
  nodes: number
  addedLinks: number
  removedLinks: number
}

const areUnique = (ids: readonly Id[]) => new Set(ids).size === ids.length

function removeNamed(graph: Dataflow, { nodes, deleteNodes, deleteLinks }: WorkflowReply) {
  if (!areUnique(deleteNodes) || !areUnique(deleteLinks)) {
    throw new Error('画布操作包含重复删除项')
  }
  if (nodes.some(({ id }) => deleteNodes.includes(id))) {
    throw new Error('同一节点不能同时修改和删除')
  }
  const index = indexOf(graph)
  const isThere =
    deleteNodes.every(id => index.nodes.has(id)) && deleteLinks.every(id => index.linkIds.has(id))
  if (!isThere) throw new Error('要删除的画布内容已不存在')
  const removed = graph.nodes.filter(({ id }) => deleteNodes.includes(id))
  // Nobody could ask for a paid result any more.
  if (removed.some(isBusy)) throw new Error('已有任务等待完成，请在节点中查询结果')
  return removeItems(removeLinks(graph, deleteLinks), deleteNodes)
}

const samePort = (a: PortRef, b: PortRef) => a.nodeId === b.nodeId && a.portId === b.portId

/** Wired references join those that a node holds itself. */
function joinReferences(graph: Dataflow, nodeId: Id): Dataflow {
  const isWired = indexOf(graph).linksInto({ nodeId, portId: 'reference' }).length > 0
  return updateNode(graph, nodeId, node =>
    isWired && node.referenceAssetIds?.length && dataText(node, 'imageMode') !== 'append'
      ? withData(node, { imageMode: 'append' })
      : node,
  )
}

function addLink(graph: Dataflow, wire: Wire, newId: () => Id): Dataflow {
  // Models like to repeat the links that they were told of.
  const isThere = graph.links.some(
    ({ from, to }) => samePort(from, wire.from) && samePort(to, wire.to),
  )
  if (isThere) return graph
  const link: DataflowLink = { id: newId(), ...wire }
  const check = checkLink(graph, link)
  if (!check.ok) throw new Error(`工作流连线无效：${linkFaults[check.reason]}`)
  return joinReferences(connect(graph, link), link.to.nodeId)
}

/** Adds the wires of a reply. `isOther` says that one of them got other ends than it names. */
function applyLinks(
  before: Dataflow,
  links: readonly WorkflowLink[],
  ids: ReadonlyMap<string, Id>,
  newId: () => Id,
): { graph: Dataflow; isOther: boolean } {
  const real = ({ nodeId, portId }: PortRef) => ({ nodeId: ids.get(nodeId) ?? nodeId, portId })
  const wires = links.map(({ from, to }) => ({ from: real(from), to: real(to) }))
  let isOther = false
  let graph = before
  const unfit: Wire[] = []
  for (const wire of wires) {
    const fitting = fitWire(graph, wire)
    if (!fitting) {
      unfit.push(wire)
      continue
    }
    isOther ||= !samePort(fitting.from, wire.from) || !samePort(fitting.to, wire.to)
    graph = addLink(graph, fitting, newId)
  }
  // The card between a picture and a film may have come with a later wire.
  for (const wire of unfit) {
    const through = wireThroughDisplay(graph, wire, newId)
    isOther ||= through !== undefined
    graph = addLink(through?.graph ?? graph, through?.wire ?? wire, newId)
  }
  return { graph, isOther }
}

function changesOf(
  before: Dataflow,
  after: Dataflow,
  named: readonly WorkflowNode[],
  ids: ReadonlyMap<string, Id>,
): Changes {
  const [old, now] = [indexOf(before), indexOf(after)]
  // Models like to repeat the cards that they were told of, too.
  const isSame = ({ id }: WorkflowNode) => {
    const present = old.nodes.get(id)
    const node = present && withData(present, {})
    return node !== undefined && reuseEqual(node, now.nodes.get(ids.get(id) ?? id)) === node
  }
  const isGone = ({ id, from, to }: DataflowLink) =>
    !now.linkIds.has(id) && now.nodes.has(from.nodeId) && now.nodes.has(to.nodeId)
  return {
    nodes: named.filter(entry => !isSame(entry)).length,
    addedLinks: after.links.filter(({ id }) => !old.linkIds.has(id)).length,
    removedLinks: before.links.filter(isGone).length,
  }
}

function checkRoom(before: Dataflow, after: Dataflow): void {
  const more = (part: 'nodes' | 'links' | 'notes' | 'groups') =>
    Math.max(0, (after[part]?.length ?? 0) - (before[part]?.length ?? 0))
  const added = {
    nodes: more('nodes'),
    links: more('links'),
    notes: more('notes'),
    groups: more('groups'),
  }
  if (!hasRoomFor(before, added)) throw new Error('画布节点或连线已达到数量上限')
}

/** Throws the message for the user when a reply cannot be carried out. The canvas stays as it is. */
export function tryWorkflow(
  graph: Dataflow,
  reply: WorkflowReply,
  options: ApplyOptions,
): AppliedWorkflow {
  const { nodes, aliases } = pretendToCrop(graph, reply.crops, options.newId)
  const cropped = { ...graph, nodes: [...graph.nodes, ...nodes] }
  return applyWorkflow(cropped, withCrops(reply, aliases), options)
}

/**
 * Carries out what a checked reply wants on the canvas, all of it in one new graph. Throws the message for the user when
 * any part of it cannot be done; nothing is done then.
 */
export function applyWorkflow(
  graph: Dataflow,
  reply: WorkflowReply,
  { offered, origin, newId, measures }: ApplyOptions,
): AppliedWorkflow {
  const { notes, groups, links, wireStyle } = reply
  const present = indexOf(graph).nodes
  const nodes = reply.nodes.map(entry => withNewWords(entry, present.get(entry.id)))
  const applied = applyNodes(removeNamed(graph, reply), nodes, { offered, origin, newId })
  const ids = new Map(applied.ids)
  const noted = applyNotes(applied.graph, notes, ids, newId)
  const grouped = applyGroups(noted, graph.groups ?? [], groups, ids, newId)
  const styled = wireStyle ? { ...grouped, wireStyle } : grouped
  const wired = applyLinks(styled, links, ids, newId)
  const heeded = heedPrompts(graph, wired.graph, nodes, ids)
  const linked = markStale(heeded, applied.changed)

  const real = (id: string) => ids.get(id) ?? id
  const run = reply.run.map(real)
  const chosen = [...nodes.filter(({ position }) => position), ...notes].map(({ id }) => real(id))
  const laidOut = placeNewItems(graph, linked, { chosen, run, measures })
  const prepared = prepareRuns(laidOut, run, newId)
  checkRoom(graph, prepared)
  if (!isWithinCanvas(prepared)) throw new Error('新增节点超出画布范围')
  const created = prepared.nodes.filter(({ id }) => !present.has(id)).map(({ id }) => id)

  // What was wired up just now has not become outdated.
  const finished = mapNodes(prepared, node =>
    node.status === 'stale' && !present.has(node.id) ? { ...node, status: 'idle' } : node,
  )
  const changes = changesOf(graph, heeded, nodes, ids)
  return { graph: finished, run, created, changes, isRewired: wired.isOther }
}
