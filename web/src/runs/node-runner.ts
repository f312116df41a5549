import { withAdvice } from '../api/advice'
import { canvasAssetUrl } from '../api/assets'
import { type GenerationAnswer, postGeneration } from '../api/generations'
import { speak } from '../api/media'
import { indexOf } from '../model/flow/graph-index'
import { checkWires } from '../model/flow/run-inputs'
import { unique } from '../model/flow/values'
import type { Measures } from '../model/geometry/items'
import { resultIds, updateNode } from '../model/graph/edit'
import {
  type BegunRun,
  beginRun,
  type EndedRun,
  endRun,
  type FinishedRun,
  finishRun,
} from '../model/graph/runs'
import { nodeModel } from '../model/models/choices'
import { mediaOfKind, modelSeries } from '../model/models/series'
import { serviceModelId } from '../model/models/services'
import { nodeResolution } from '../model/models/traits'
import { newId } from '../model/new-id'
import { withPlacedResults } from '../model/nodes/local-edit'
import { dataText } from '../model/nodes/node-data'
import type { DataflowNode, Id } from '../model/types'
import type { ModelCatalog } from '../store/model-catalog'
import type { CanvasSession } from '../store/session'
import { checkNodeRunnable } from './check-node'
import { collectResults } from './collect-results'
import { findSelected, measurePicture } from './draw'
import { buildGenerationForm } from './generation-form'
import { findSentPart, type MaskTools } from './masks'
import { notedFrame, type OrderFrame, orderFrame } from './order-frame'
import { buildOutpaintFrame } from './outpaint'
import { workOnPicture } from './picture-work'
import { createProgressFeed, type ProgressFeed } from './progress'
import type { RunningWork, Waiting } from './running-work'
import { stitchLocalEdit } from './stitch-local-edit'
import { OutcomeUnknown, orderEnd, waitForGeneration } from './wait-for-generation'
import { waitForSpeech } from './wait-for-speech'

export type RunResult = { ok: true } | { ok: false; error: string }

/**
 * Runs the AI nodes of one open canvas. A request costs money, so its id is stored in the canvas before it is
 * sent, and a node that holds an id never sends another request: it asks for the old one. `RunningWork.stop` ends
 * the waiting; the provider goes on, and the next run asks for its results.
 */
export interface NodeRunner {
  /** Resolves when the results are on the canvas or the run has failed; never rejects. */
  run(nodeId: Id, signal?: AbortSignal): Promise<RunResult>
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
    stitchLocalEdit: typeof stitchLocalEdit
  }
}

const inBrowser = {
  buildOutpaintFrame,
  stitchLocalEdit,
  workOnPicture,
  measure: measurePicture,
  findSelected,
}

interface Run extends Waiting {
  /** Empty until the node holds a request. */
  requestId: Id
  /** From then on somebody may be at work for it. */
  isSent: boolean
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

  /** Gives a node its request, or takes up the one it has, and stores that before anything is sent. */
  async function begin(
    nodeId: Id,
    run: Run,
    order: Pick<BegunRun, 'modelId' | 'modelSeries' | 'requestFrame'>,
  ) {
    const known = dataText(nodeNow(nodeId), 'requestId')
    const begun = { requestId: known || newId(), now: Date.now(), ...order }
    run.isSent = known !== ''
    const storing = session.edit(
      graph => beginRun(graph, nodeId, begun, resultIds(graph, begun.requestId), measures?.()),
      { record: false },
    )
    run.requestId = dataText(nodeNow(nodeId), 'requestId')
    if (!(await storing)) throw new Error('节点尚未保存，已停止提交')
    run.signal.throwIfAborted()
  }

  async function finish(
    nodeId: Id,
    { requestId }: Run,
    { prompt, region }: OrderFrame,
    results: Omit<FinishedRun, 'now' | 'prompt'>,
  ): Promise<void> {
    nodeNow(nodeId)
    const finished = { ...results, prompt, now: Date.now() }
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

  async function generate(canvasId: Id, node: DataflowNode, run: Run): Promise<void> {
    const { signal } = run
    const tools = { request, assetUrl: (id: Id) => canvasAssetUrl(canvasId, id), ...pixels }
    const graph = graphNow()
    const { models, modelDefaults } = catalog.state.getState()
    const kind = mediaOfKind(node.kind)
    const { model } = nodeModel(node, models, kind && modelDefaults[kind])

    const isOrdered = dataText(node, 'requestId') !== ''
    let frame = isOrdered ? notedFrame(graph, node) : orderFrame(graph, node)
    let submit: (() => Promise<GenerationAnswer>) | undefined
    if (isOrdered) {
      await begin(node.id, run, {})
    } else {
      if (!model) throw new Error('请在“模型与服务”中启用该系列模型并绑定 API')
      checkNodeRunnable(graph, node, model)
      const { selected } = frame
      if (selected) {
        const part = await findSentPart(tools, selected, nodeResolution(node, model), signal)
        frame = { ...frame, selected: { ...selected, part } }
      }
      await begin(node.id, run, {
        modelId: model.id,
        modelSeries: modelSeries(model),
        requestFrame: JSON.stringify(frame),
      })
      submit = async () => {
        const order = { requestId: run.requestId, part: frame.selected?.part }
        const form = await buildGenerationForm(tools, graph, node, model, order, signal)
        signal.throwIfAborted()
        run.isSent = true
        return postGeneration(request, form, signal)
      }
    }

    // Of a film it only tells why the waiting takes long.
    const tell: typeof run.tell =
      kind === 'image' ? run.tell : ({ message }) => run.tell({ phase: 'generating', message })
    const unwatch = progress.watch(run.requestId, tell)
    try {
      const answer = await waitForGeneration(request, run.requestId, signal, submit)
      const { generation, error, errors = [] } = answer
      if (!generation?.id) {
        throw new OutcomeUnknown(error || errors[0] || '未收到结果，请查询已有任务')
      }
      nodeNow(node.id)
      const assetIds = await collectResults(tools, canvasId, generation.id, frame, signal)
      signal.throwIfAborted()
      const modelLabel = generation.modelName || model?.label || model?.id || ''
      const failure = kind === 'image' ? missingText(answer, assetIds.length) : undefined
      const generationId = generation.id
      await finish(node.id, run, frame, { assetIds, generationId, modelLabel, failure })
    } finally {
      unwatch()
    }
  }

  async function speakText(canvasId: Id, node: DataflowNode, run: Run): Promise<void> {
    const isOrdered = dataText(node, 'requestId') !== ''
    const frame = (isOrdered ? notedFrame : orderFrame)(graphNow(), node)
    if (isOrdered) {
      await begin(node.id, run, {})
    } else {
      const modelId = serviceModelId(catalog.state.getState(), 'speech', node.modelId)
      if (!modelId) throw new Error('请在“模型与服务”中启用语音模型')
      checkWires(graphNow(), node)
      if (!frame.prompt) throw new Error('请填写提示词或接入文本')
      await begin(node.id, run, { modelId, requestFrame: JSON.stringify(frame) })
    }
    run.isSent = true
    const order = { nodeId: node.id, requestId: run.requestId, isOrdered }
    const ask = () => speak(request, canvasId, order, run.signal)
    const assetId = await waitForSpeech(ask, run.signal)
    await finish(node.id, run, frame, { assetIds: [assetId], modelLabel: '' })
  }

  async function make(nodeId: Id, run: Run): Promise<void> {
    const canvasId = await session.ensureCanvas()
    if (!canvasId) throw new Error('请先保存画布')
    run.signal.throwIfAborted()
    const node = nodeNow(nodeId)
    await (node.kind === 'ai-tts' ? speakText : generate)(canvasId, node, run)
  }

  /** Notes on a node how its run ended. */
  function note(
    nodeId: Id,
    { requestId }: Run,
    outcome: Omit<EndedRun, 'requestId' | 'now'>,
  ): void {
    const ended = { ...outcome, requestId, now: Date.now() }
    session.edit(graph => endRun(graph, nodeId, ended), { record: false })
  }

  return {
    async run(nodeId, signal) {
      const refuse = (error: string): RunResult => ({ ok: false, error })
      if (!isEditable()) return refuse('只读预览')
      if (!indexOf(graphNow()).nodes.has(nodeId)) return refuse('节点不存在')

      let run: Run
      const onStop = () => {
        const stopped = { status: 'queued', error: stopText(run), isOver: !run.isSent } as const
        if (run.requestId) note(nodeId, run, stopped)
      }
      const running = work.start(
        nodeId,
        async (waiting): Promise<RunResult> => {
          run = { ...waiting, requestId: '', isSent: false }
          try {
            await make(nodeId, run)
            return { ok: true }
          } catch (error) {
            if (run.signal.aborted) {
              if (run.isCurrent()) work.stop(nodeId)
              return refuse(stopText(run))
            }
            run.release()
            const end = orderEnd(error, run.isSent, '运行失败')
            note(nodeId, run, { status: 'error', ...end })
            return refuse(end.error)
          }
        },
        { signal, onStop },
      )
      return running ?? refuse('节点正在运行，请等待完成')
    },
    progress,
  }
}

/** What to say when fewer pictures came than were ordered. */
function missingText(
  { generation, outcomeUnknown }: GenerationAnswer,
  arrived: number,
): string | undefined {
  const { quantity = 0, errorMessage } = generation ?? {}
  if (arrived >= quantity) return undefined
  const doubt = outcomeUnknown ? '，有 1 张可能已经扣费' : ''
  const reasons = unique((errorMessage || '未收到结果').split('\n')).join('；')
  return withAdvice(`${quantity} 张中收到 ${arrived} 张${doubt}：${reasons}`)
}

const stopText = ({ isSent }: Run) => (isSent ? '已停止等待，稍后可查询已提交的任务' : '已停止等待')
