import type { Id } from '../types'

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
