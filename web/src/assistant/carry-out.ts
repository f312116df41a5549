import { cropPicture } from '../api/media'
import { messageOf } from '../api/request'
import { focusNodes } from '../canvas/view-commands'
import { type AppliedWorkflow, type ApplyOptions, applyWorkflow } from '../model/assistant/apply'
import { isBusy } from '../model/assistant/apply-nodes'
import { closing } from '../model/assistant/closing'
import { changeMessage, changePlanStep, hasSamePictures } from '../model/assistant/conversation'
import { comparisonPair, cropForWorkflow, withCrops } from '../model/assistant/crops'
import { graphKey } from '../model/assistant/graph-key'
import { type PlanStep, runStepId } from '../model/assistant/plan'
import { keepShownPictures, runSequence } from '../model/assistant/run-sequence'
import { indexOf } from '../model/flow/graph-index'
import { inputAssets, unique } from '../model/flow/values'
import { findFreeSpot } from '../model/geometry/free-spot'
import { toGraph } from '../model/geometry/view'
import type { ModelDefaults } from '../model/models/catalog'
import { nodeTitle } from '../model/models/choices'
import { newId } from '../model/new-id'
import { cutText } from '../model/text'
import type { AssistantMessage, Dataflow, Id, Point } from '../model/types'
import { checkRunsAhead } from '../runs/check-plan'
import { takesKeys } from '../ui/keys'
import { markedPicture } from './marking'
import { say } from './say'
import type { Approval, Assistant } from './state'

/** The user stopped waiting while a node had been ordered: its results can still be asked for. */
export class NodeStopped extends Error {}

/** Services like to send whole pages. */
const longestReason = 300

/** Where new nodes begin: left of the middle, in the upper half of the stage. */
function originOf({ editor: { viewport } }: Assistant): Point {
  const { width, height } = viewport.size
  const { x, y } = toGraph({ x: width / 2, y: height / 3 }, viewport.target)
  return { x: x - 360, y: y - 100 }
}

/** With what a plan is carried out, and tried before. */
export const applyOptions = (assistant: Assistant, modelDefaults: ModelDefaults): ApplyOptions => ({
  offered: { models: assistant.editor.catalog.state.getState().models, modelDefaults },
  origin: originOf(assistant),
  newId,
  measures: assistant.editor.measures.state.getState(),
})

/** Everything that decides what a node will make, and what that costs. */
function orderOf(graph: Dataflow, nodeId: Id): string {
  const index = indexOf(graph)
  const node = index.nodes.get(nodeId)
  const { kind, prompt, modelId, data, referenceAssetIds } = node ?? {}
  const links = graph.links.filter(({ to }) => to.nodeId === nodeId)
  return JSON.stringify({ kind, prompt, modelId, data, referenceAssetIds, links })
}

/**
 * Does what a plan says: cuts pictures out, changes the canvas in one step, runs nodes one after the other. Each step is
 * told in the message that shows the plan. Whatever fails ends it; what was made until then stays.
 */
export async function carryOut(
  assistant: Assistant,
  { messageId, turn, reply, modelDefaults, nodeIds: plannedIds }: Approval,
  signal: AbortSignal,
): Promise<void> {
  const { editor, state } = assistant
  const { session, catalog, request } = editor
  const graphNow = () => session.state.getState().graph
  const tell = (progress: string) => state.setState({ progress })
  const mark = (
    status: PlanStep['status'],
    isMeant: (step: PlanStep) => boolean,
    reason?: string,
  ) =>
    editor.edit(
      graph =>
        changePlanStep(graph, messageId, step =>
          isMeant(step) ? { ...step, status, ...(reason && { reason }) } : step,
        ),
      { record: false },
    )
  const isStep = (id: string) => (step: PlanStep) => step.id === id
  const selectionBefore = editor.state.getState().selection
  const isSelectionSame = () => editor.state.getState().selection === selectionBefore
  let hasOrdered = false
  const finished: Id[] = []

  async function crop() {
    if (reply.crops.length === 0) return { reply, nodeIds: [] }
    const key = graphKey(graphNow(), plannedIds)
    mark('running', isStep('crop'))
    const canvasId = session.state.getState().canvasId ?? ''
    const room = { ...originOf(assistant), width: 360, height: reply.crops.length * 520 }
    const { nodes, aliases } = await cropForWorkflow(graphNow(), reply.crops, {
      crop: (assetId, rect) => cropPicture(request, canvasId, { assetId, rect }, signal),
      origin: findFreeSpot(editor.items(), room),
      newId,
      signal,
      onProgress: tell,
    })
    const isUnchanged = graphKey(graphNow(), plannedIds) === key
    const isStored = await editor.edit(graph => ({ ...graph, nodes: [...graph.nodes, ...nodes] }))
    if (!isStored) throw new Error('裁切结果尚未保存，已停止执行')
    mark('done', isStep('crop'))
    if (!isUnchanged) throw new Error('裁切期间画布内容或连线有变化，请重新发送要求')
    return { reply: withCrops(reply, aliases), nodeIds: nodes.map(({ id }) => id) }
  }

  async function prepare(cropped: typeof reply): Promise<AppliedWorkflow> {
    signal.throwIfAborted()
    if (!editor.isEditable()) throw new Error('画布当前无法编辑')
    tell('正在更新画布…')
    mark('running', isStep('prepare'))
    const options = applyOptions(assistant, modelDefaults)
    let applied: AppliedWorkflow | undefined
    const isStored = await editor.edit(graph => {
      applied = applyWorkflow(graph, cropped, options)
      checkRunsAhead(applied.graph, applied.run, catalog.state.getState())
      return applied.graph
    })
    if (!isStored || !applied) throw new Error('工作流尚未保存，已停止执行')
    mark('done', isStep('prepare'))
    return applied
  }

  /** The next wish goes on from what was made until then, or still comes, not from older results. */
  function noteMade(made: Id[]) {
    const endWith = (run: Id[]) => closing(graphNow(), { run, created: [] }, [])
    const { references, nodeIds } = endWith(made)
    // A card that was run once more still holds the older pictures.
    const assetIds = endWith(finished).references?.assetIds
    const note = (message: AssistantMessage) => ({
      ...message,
      references: { ...references, assetIds },
      nodeIds,
    })
    editor.edit(graph => changeMessage(graph, messageId, note), { record: false })
    state.setState({ hasSelected: false })
  }

  async function run(ids: readonly Id[]): Promise<void> {
    const agreed = graphNow()
    const orders = ids.map(id => orderOf(agreed, id))
    const { references } = turn.message
    const titles = catalog.state.getState()
    await runSequence(ids, {
      signal,
      beforeEach(id, index) {
        const graph = graphNow()
        const node = indexOf(graph).nodes.get(id)
        if (!node || orderOf(graph, id) !== orders[index]) {
          throw new Error('待执行节点已改变，后续步骤已停止')
        }
        const seen = keepShownPictures(graph, agreed, id)
        const pictures = inputAssets(seen, id, 'source', 'reference')
        if (turn.isPlainEdit && !hasSamePictures({ assetIds: pictures }, references)) {
          throw new Error('引用图片已变化，请重新选择图片并发送。')
        }
        const title = nodeTitle(node, titles.models, titles.modelDefaults)
        tell(`正在执行 ${index + 1}/${ids.length} · ${title}…`)
        mark('running', isStep(runStepId(index)))
      },
      async runNode(id) {
        hasOrdered = true
        state.setState({ nodeId: id })
        // The program may end before the plan does.
        noteMade([...finished, id])
        const see = (now: Dataflow) => keepShownPictures(now, agreed, id)
        const result = await editor.runner.run(id, signal, see)
        if (result.ok) {
          finished.push(id)
          mark('done', isStep(runStepId(ids.indexOf(id))))
        }
        return result
      },
    })
  }

  /** Whether the user is in the middle of something that a picture over the whole window would end, or take the keys from. */
  function isAtWork(): boolean {
    const { open } = editor.state.getState()
    const isEditing = open && open.what !== 'stack' && !markedPicture(editor)
    const { activeElement: held } = document
    const isWriting = takesKeys(held) && !(held?.closest('.assistant') && !state.getState().draft)
    return isEditing || isWriting
  }

  /** False when nobody looks at it now, undefined when there is nothing to compare. */
  function compare({ comparisons: [comparison] }: typeof reply): boolean | undefined {
    if (!comparison) return undefined
    if (isAtWork()) return false
    const [source, result] = comparisonPair(graphNow(), comparison)
    editor.open({ what: 'compared', id: comparison.resultNodeId, source, result })
    mark('done', isStep('compare'))
    return true
  }

  try {
    const cropped = await crop()
    const applied = await prepare(cropped.reply)
    if (applied.created.length > 0 && isSelectionSame()) focusNodes(editor, applied.created)
    await run(applied.run)
    const hasCompared = compare(cropped.reply)
    const message = closing(graphNow(), applied, cropped.nodeIds, hasCompared)
    await say(assistant, message)
    const shown = message.references?.selectedNodeIds ?? []
    if (shown.length > 0) state.setState({ hasSelected: false })
    if (shown.length > 0 && isSelectionSame()) focusNodes(editor, shown, { justMade: true })
    const marked = markedPicture(editor)
    if (marked && turn.isPlainEdit) editor.close(marked.nodeId)
  } catch (error) {
    // An order without a certain end may still be made, and paid.
    const ordered = indexOf(graphNow()).nodes.get(state.getState().nodeId ?? '')
    const isOpen = signal.aborted || (hasOrdered && ordered !== undefined && isBusy(ordered))
    const isRunning = ({ status }: PlanStep) => status === 'running'
    if (isOpen) mark('stopped', isRunning)
    else mark('failed', isRunning, cutText(messageOf(error, ''), longestReason))
    if (hasOrdered) noteMade(unique([...finished, ...(isOpen && ordered ? [ordered.id] : [])]))
    throw signal.aborted && hasOrdered ? new NodeStopped() : error
  }
}
