import { withAdvice } from '../api/advice'
import { canvasAssetUrl, type PicturePart } from '../api/assets'
import type { GenerationAnswer } from '../api/generations'
import { speak } from '../api/media'
import { rest } from '../api/rest'
import { indexOf, linksDownstream, outputsFedBy } from '../model/flow/graph-index'
import { localEditWork } from '../model/flow/local-edits'
import { linkValue, unique } from '../model/flow/values'
import type { Measures } from '../model/geometry/items'
import { resultIds, updateNode } from '../model/graph/edit'
import {
  type BegunRun,
  beginRun,
  endRun,
  type FinishedRun,
  finishRun,
  type OrderEnd,
} from '../model/graph/runs'
import { nodeModel } from '../model/models/choices'
import { mediaOfKind, modelSeries } from '../model/models/series'
import { nodeResolution } from '../model/models/traits'
import { newId } from '../model/new-id'
import { defaultTitle } from '../model/nodes/kinds'
import { withPlacedResults } from '../model/nodes/local-edit'
import { dataText } from '../model/nodes/node-data'
import type { Dataflow, DataflowNode, Id } from '../model/types'
import type { ModelCatalog } from '../store/model-catalog'
import type { CanvasSession } from '../store/session'
import { checkNodeRunnable, checkSpeech } from './check-node'
import { collectResults } from './collect-results'
import { findSelected, measurePicture } from './draw'
import { buildGenerationForm } from './generation-form'
import { findSentPart, type MaskTools } from './masks'
import { notedFrame, type OrderFrame, orderFrame } from './order-frame'
import { buildOutpaintFrame } from './outpaint'
import { OutcomeUnknown, type PaidOrder, startOrder } from './paid-order'
import { workOnPicture } from './picture-work'
import { createProgressFeed, type ProgressFeed } from './progress'
import type { RunningWork } from './running-work'
import { waitForGeneration } from './wait-for-generation'
import { waitForSpeech } from './wait-for-speech'

export type RunResult = { ok: true } | { ok: false; error: string }

/**
 * Runs the AI nodes of one open canvas. A request costs money, so its id is stored in the canvas before it is
 * sent, and a node that holds an id never sends another request: it asks for the old one. `RunningWork.stop` ends
 * the waiting; the provider goes on, and the next run asks for its results.
 */
export interface NodeRunner {
  /**
   * Resolves when the results are on the canvas or the run has failed; never rejects. A new order takes its pictures from the
   * canvas as `see` gives it.
   */
  run(nodeId: Id, signal?: AbortSignal, see?: (graph: Dataflow) => Dataflow): Promise<RunResult>
  progress: ProgressFeed
}

interface Options {
  session: CanvasSession
  work: RunningWork
  catalog: ModelCatalog
  request: typeof fetch
  isEditable(): boolean
  /** The sizes of what is drawn, so that results find a free place. */
  measures?(): Measures
  /** Work on pixels, which needs a browser. */
  pixels?: MaskTools & {
    buildOutpaintFrame: typeof buildOutpaintFrame
  }
}

const inBrowser = {
  buildOutpaintFrame,
  workOnPicture,
  measure: measurePicture,
  findSelected,
}

export function createNodeRunner(options: Options): NodeRunner {
  const { session, work, catalog, request, isEditable, measures, pixels = inBrowser } = options
  const progress = createProgressFeed(request)
  const graphNow = () => session.state.getState().graph

  function nodeNow(nodeId: Id): DataflowNode {
    const node = indexOf(graphNow()).nodes.get(nodeId)
    if (!node) throw new Error('节点已移除')
    return node
  }

  /** Whether an edited region is being put into its picture, which the order of this card may take along. */
  const isStitching = (nodeId: Id) => {
    const graph = graphNow()
    const feeds = (node: DataflowNode) =>
      [...linksDownstream(indexOf(graph), outputsFedBy(node, 'edited'))].some(
        ({ to }) => to.nodeId === nodeId,
      )
    return graph.nodes.some(
      node => work.isWaiting(node.id) && localEditWork(graph, node).stitch && feeds(node),
    )
  }

  /** The pictures that the wires of a card bring for its order, and an empty id for each wire that brings none yet. */
  function takenPictures(graph: Dataflow, nodeId: Id): Id[] {
    const wires = graph.links.filter(({ to }) => to.nodeId === nodeId)
    return wires.flatMap(link => {
      const { assetIds } = linkValue(graph, link)
      return assetIds.length > 0 ? assetIds : ['']
    })
  }

  /**
   * Throws when a picture for an order lacks its edited region because putting it there has failed, or when a wire or a picture
   * is gone since the order began to wait: it would be made without it.
   */
  function checkRegions(graph: Dataflow, nodeId: Id, pictureCount: number): void {
    const taken = takenPictures(graph, nodeId)
    if (taken.length < pictureCount) throw new Error('等待期间参考图或连线已被移除，未提交生成')
    const older = graph.nodes.find(
      node => node.assetId && taken.includes(node.assetId) && localEditWork(graph, node).stitch,
    )
    if (!older) return
    const name = older.title || defaultTitle(older.kind)
    throw new Error(`“${name}”的结果还没有拼贴到原图，请先在该卡片上重新拼贴`)
  }

  /** Stores the request of a node, a new one with what is `noted` of it, before anything is sent. */
  async function store(
    nodeId: Id,
    order: PaidOrder,
    noted?: Pick<BegunRun, 'modelId' | 'modelSeries' | 'requestFrame'>,
  ): Promise<void> {
    const begun = { requestId: order.requestId || newId(), now: Date.now(), ...noted }
    const storing = session.edit(
      graph => beginRun(graph, nodeId, begun, resultIds(graph, begun.requestId), measures?.()),
      { record: false, ...(noted && { ranId: nodeId }) },
    )
    order.requestId = dataText(nodeNow(nodeId), 'requestId')
    if (!(await storing)) throw new Error('节点尚未保存，已停止提交')
    order.signal.throwIfAborted()
  }

  async function finish(
    nodeId: Id,
    { requestId, isResumed }: PaidOrder,
    { prompt, region }: OrderFrame,
    results: Omit<FinishedRun, 'now' | 'prompt'>,
  ): Promise<void> {
    nodeNow(nodeId)
    const finished = { ...results, prompt, now: isResumed ? undefined : Date.now() }
    const place = (node: DataflowNode) =>
      region ? withPlacedResults(node, region, results.assetIds) : node
    const isStored = await session.edit(
      graph => {
        const placed = region ? updateNode(graph, region.nodeId, place) : graph
        return finishRun(placed, nodeId, finished, resultIds(graph, requestId), measures?.())
      },
      { record: false },
    )
    if (!isStored) throw new Error('生成结果尚未保存，请重试保存')
  }

  async function generate(
    canvasId: Id,
    node: DataflowNode,
    order: PaidOrder,
    graph: Dataflow,
  ): Promise<void> {
    const { signal } = order
    const assetUrl = (id: Id, options?: { part?: PicturePart }) =>
      canvasAssetUrl(canvasId, id, options)
    const tools = { request, assetUrl, ...pixels }
    const { models, modelDefaults } = catalog.state.getState()
    const kind = mediaOfKind(node.kind)
    const { model } = nodeModel(node, models, kind && modelDefaults[kind])

    let frame = order.isSent ? notedFrame(graph, node) : orderFrame(graph, node)
    if (order.isSent) {
      await store(node.id, order)
    } else {
      checkNodeRunnable(graph, node, model)
      const { selected } = frame
      if (selected) {
        const resolution = nodeResolution(node, model)
        const part = await order.keep(findSentPart(tools, selected, resolution, signal))
        frame = { ...frame, selected: { ...selected, part } }
      }
      await store(node.id, order, {
        modelId: model.id,
        modelSeries: modelSeries(model),
        requestFrame: JSON.stringify(frame),
      })
    }
    const sent = { requestId: order.requestId, part: frame.selected?.part }
    // The model of an order from before may be gone.
    const build = model && (() => buildGenerationForm(tools, graph, node, model, sent, signal))

    // Of a film it only tells why the waiting takes long.
    const tell: typeof order.tell =
      kind === 'image' ? order.tell : ({ message }) => order.tell({ phase: 'generating', message })
    const unwatch = progress.watch(order.requestId, tell)
    try {
      const answer = await waitForGeneration(request, order, build)
      const { generation, error, errors = [] } = answer
      if (!generation?.id) {
        throw new OutcomeUnknown(error || errors[0] || '未收到结果，请查询已有任务')
      }
      nodeNow(node.id)
      const collected = await collectResults(tools, canvasId, generation.id, frame, signal)
      const { assetIds, fault } = collected
      signal.throwIfAborted()
      const modelName = generation.modelName || model?.label || model?.id || ''
      const modelLabel = generation.mainRefusal ? `${modelName} · 由备用 API 完成` : modelName
      const missing = missingText(answer, assetIds.length, kind === 'image' ? '张' : '个')
      const failure = missing ?? fault
      const generationId = generation.id
      await finish(node.id, order, frame, { assetIds, generationId, modelLabel, failure })
    } finally {
      unwatch()
    }
  }

  async function speakText(canvasId: Id, node: DataflowNode, order: PaidOrder): Promise<void> {
    const isOrdered = order.isSent
    const frame = (isOrdered ? notedFrame : orderFrame)(graphNow(), node)
    if (isOrdered) {
      await store(node.id, order)
    } else {
      const modelId = checkSpeech(graphNow(), node, catalog.state.getState())
      await store(node.id, order, { modelId, requestFrame: JSON.stringify(frame) })
    }
    const asked = { nodeId: node.id, requestId: order.requestId, isOrdered }
    const assetId = await waitForSpeech(order, () => speak(request, canvasId, asked, order.signal))
    await finish(node.id, order, frame, { assetIds: [assetId], modelLabel: '' })
  }

  return {
    async run(nodeId, signal, see = graph => graph) {
      const refuse = (error: string): RunResult => ({ ok: false, error })
      if (!isEditable()) return refuse('只读预览')
      const node = indexOf(graphNow()).nodes.get(nodeId)
      if (!node) return refuse('节点不存在')

      const requestId = dataText(node, 'requestId')
      const end = await startOrder(work, nodeId, {
        requestId,
        isSent: requestId !== '',
        signal,
        failure: '运行失败',
        async carryOut(order) {
          const canvasId = await session.ensureCanvas()
          if (!canvasId) throw new Error('请先保存画布')
          order.signal.throwIfAborted()
          const { length } = takenPictures(see(graphNow()), nodeId)
          while (!order.isSent && isStitching(nodeId)) {
            await order.keep(rest(100, order.signal))
            order.signal.throwIfAborted()
          }
          const graph = see(graphNow())
          if (!order.isSent) checkRegions(graph, nodeId, length)
          const present = nodeNow(nodeId)
          await (present.kind === 'ai-tts' ? speakText : generate)(canvasId, present, order, graph)
        },
        noteEnd(end) {
          const told = { ...end, error: endText(end) }
          session.edit(graph => endRun(graph, nodeId, told), { record: false })
        },
      })
      if (end === undefined) return refuse('节点正在运行，请等待完成')
      return end ? refuse(endText(end)) : { ok: true }
    },
    progress,
  }
}

/** What to say when fewer results came than were ordered; cards of older versions ordered several films, too. */
function missingText(
  { generation, outcomeUnknown }: GenerationAnswer,
  arrived: number,
  unit: string,
): string | undefined {
  const { quantity = 0, errorMessage } = generation ?? {}
  if (arrived >= quantity) return undefined
  const doubt = outcomeUnknown ? `，有 1 ${unit}可能已经扣费` : ''
  const reasons = unique((errorMessage || '未收到结果').split('\n')).join('；')
  return withAdvice(`${quantity} ${unit}中收到 ${arrived} ${unit}${doubt}：${reasons}`)
}

function endText({ status, error, isOver }: OrderEnd): string {
  if (status === 'error') return error
  return isOver ? '已停止等待' : '已停止等待，稍后可查询已提交的任务'
}
