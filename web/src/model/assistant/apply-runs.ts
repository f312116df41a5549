import { indexOf, outputsFedBy } from '../flow/graph-index'
import { runPrompt } from '../flow/run-inputs'
import { portValue } from '../flow/values'
import { withEmptyResult } from '../graph/results'
import { imageOptionsOf } from '../models/capabilities'
import { isAiKind } from '../nodes/kinds'
import type { Dataflow, DataflowNode, Id, PortRef } from '../types'
import { isBusy } from './apply-nodes'
import { mayRun } from './fit'

/** The AI outputs that a node works with, directly or through other nodes. */
function aiOutputsBefore(graph: Dataflow, nodeId: Id): PortRef[] {
  const { nodes } = indexOf(graph)
  const linksInto = (id: Id) => graph.links.filter(({ to }) => to.nodeId === id)
  const outputs = linksInto(nodeId).map(({ from }) => from)
  const found: PortRef[] = []
  for (const output of outputs) {
    const source = nodes.get(output.nodeId)
    if (!source) continue
    if (isAiKind(source.kind)) {
      found.push(output)
      continue
    }
    for (const { from, to } of linksInto(source.id)) {
      const isFed = outputsFedBy(source, to.portId).some(({ portId }) => portId === output.portId)
      if (isFed && !outputs.includes(from)) outputs.push(from)
    }
  }
  return found
}

function hasOutput(graph: Dataflow, node: DataflowNode, portId: string): boolean {
  if (isBusy(node)) return false
  const { assetIds, text } = portValue(graph, node.id, portId)
  return assetIds.length > 0 || Boolean(text?.trim())
}

/** Throws for the first run that doesn't fit the others. What each card says itself is asked by `runs/check-plan.ts`. */
function checkRuns(graph: Dataflow, run: readonly Id[]): void {
  const { nodes } = indexOf(graph)
  for (const [n, id] of run.entries()) {
    const node = nodes.get(id)
    if (run.indexOf(id) < n) throw new Error('工作流不能重复执行同一节点')
    if (!node || !mayRun(node.kind)) {
      throw new Error('工作流只能执行生图、视频和语音节点')
    }
    if (node.data?.outcomeUnknown) {
      const name = node.title || '生成任务'
      throw new Error(`「${name}」上次可能已经扣费，如需再做，请在该节点点“重新生成”`)
    }
    if (isBusy(node)) throw new Error('已有任务等待完成，请在节点中查询结果')
    const needsWords = imageOptionsOf(node).operation === undefined
    if (needsWords && !runPrompt(graph, node)) throw new Error('工作流缺少提示词，请补充具体要求')
    const earlier = run.slice(0, n)
    for (const { nodeId, portId } of aiOutputsBefore(graph, id)) {
      const source = nodes.get(nodeId)
      if (!source || earlier.includes(nodeId) || hasOutput(graph, source, portId)) continue
      throw new Error(`请先完成上游生成节点「${source.title || '生成任务'}」`)
    }
  }
}

/** Checks the list of nodes to run and gives each a card for its results. */
export function prepareRuns(graph: Dataflow, run: readonly Id[], newId: () => Id): Dataflow {
  checkRuns(graph, run)
  return run.reduce(
    (now, id) => withEmptyResult(now, id, { nodeId: newId(), linkId: newId() }),
    graph,
  )
}
