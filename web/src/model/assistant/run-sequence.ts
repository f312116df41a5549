import { linkValue, portValue } from '../flow/values'
import type { Dataflow, Id } from '../types'

export interface SequenceOptions {
  /** Resolves when the results are on the canvas or the run has failed. */
  runNode(nodeId: Id, signal: AbortSignal): Promise<{ ok: true } | { ok: false; error: string }>
  /** Announces a step; what it throws ends the sequence before the node costs anything. */
  beforeEach(nodeId: Id, index: number): void | Promise<void>
  signal: AbortSignal
}

/** Runs nodes one after another, each with what the ones before it gave. The first failure ends it. */
export async function runSequence(
  ids: readonly Id[],
  { runNode, beforeEach, signal }: SequenceOptions,
): Promise<void> {
  for (const [index, id] of ids.entries()) {
    signal.throwIfAborted()
    await beforeEach(id, index)
    signal.throwIfAborted()
    const result = await runNode(id, signal)
    signal.throwIfAborted()
    if (!result.ok) throw new Error(result.error || '节点运行失败，后续步骤已停止')
  }
}

/**
 * A plan takes minutes, and meanwhile the user looks through the pictures of the cards that go into it: each step still gets
 * the one that lay on top when he agreed. A card that has got other pictures since gives what it shows.
 */
export function keepShownPictures(graph: Dataflow, agreed: Dataflow, nodeId: Id): Dataflow {
  const links = graph.links.map(link => {
    const { nodeId: from, portId } = link.from
    if (link.to.nodeId !== nodeId || portId !== 'output') return link
    const [shown, before] = [graph, agreed].map(one => linkValue(one, link).assetIds[0])
    const [all, allBefore] = [graph, agreed].map(one => portValue(one, from, 'outputs').assetIds)
    const isTurnedOver = shown !== before && all.length > 1 && all.join() === allBefore.join()
    return isTurnedOver ? { ...link, pinnedImageAssetId: before } : link
  })
  return links.every((link, at) => link === graph.links[at]) ? graph : { ...graph, links }
}
