import { canvasAssetUrl } from '../../api/assets'
import { messageOf } from '../../api/request'
import {
  type EditTask,
  editTaskOf,
  expandTaskOf,
  type TaskModel,
  taskModel,
} from '../../model/edits/tasks'
import { indexOf } from '../../model/flow/graph-index'
import type { Measures } from '../../model/geometry/items'
import { resultIds } from '../../model/graph/edit'
import {
  awaitsEdit,
  backfillEditModelLabels,
  beginExpansion,
  createEditResultNode,
  createExpandAgainNode,
  deliverEditResult,
  forgetEdit,
  setEditStatus,
} from '../../model/graph/edit-results'
import { removeItems } from '../../model/graph/remove'
import { canMake } from '../../model/models/capabilities'
import { pickResolution } from '../../model/models/traits'
import { idFor, newId } from '../../model/new-id'
import { dataText } from '../../model/nodes/node-data'
import type { Dataflow, Id } from '../../model/types'
import type { ModelCatalog } from '../../store/model-catalog'
import type { CanvasSession } from '../../store/session'
import { measurePicture } from '../draw'
import { buildOutpaintFrame } from '../outpaint'
import { type PaidOrder, startOrder } from '../paid-order'
import { workOnPicture } from '../picture-work'
import type { RunningWork } from '../running-work'
import type { EditTools } from './forms'
import { orderEdit, takeEdited } from './order'

export type EditAction = 'stop' | 'query' | 'again'

/**
 * The paid edits of pictures on one open canvas. An editor only describes what it wants as an `EditTask`; from then on
 * its result node shows how it goes, and the editor may close.
 */
export interface PictureEdits {
  /**
   * Stores the task and orders it: an enlargement in the expand node `nodeId`, all others in a new node beside their
   * source `nodeId`. Resolves as soon as it is stored; false when it could not be, and then nothing was ordered. Rejects
   * with a text for the user when there is no place for a result.
   */
  start(nodeId: Id, task: EditTask): Promise<boolean>
  /** For a node that holds a task: stops waiting, asks for the result, or orders the same once more. */
  control(nodeId: Id, action: EditAction): Promise<void>
  /** Asks for everything that was under way when the canvas was left. */
  resume(): void
  /** For editors that wait for an order themselves. */
  tools(canvasId: Id): EditTools
}

interface Options {
  session: CanvasSession
  work: RunningWork
  catalog: ModelCatalog
  request: typeof fetch
  isEditable(): boolean
  /** The sizes of what is drawn, so that results find a free place. */
  measures?(): Measures
  /** Brings the card of a new result into sight. */
  reveal(nodeId: Id): void
  /** Work on pixels, which needs a browser. */
  pixels?: EditTools['pixels']
}

const unsaved = '任务尚未保存，未提交生成'

export function createPictureEdits(options: Options): PictureEdits {
  const { session, work, catalog, request, isEditable, measures, reveal } = options
  const { pixels = { workOnPicture, buildOutpaintFrame, measure: measurePicture } } = options
  const now = () => session.state.getState()
  const tools = (canvasId: Id): EditTools => ({
    request,
    assetUrl: (assetId, options) => canvasAssetUrl(canvasId, assetId, options),
    pixels,
  })

  function note(
    nodeId: Id,
    task: EditTask,
    status: 'queued' | 'error',
    end?: { error?: string; isOver: boolean },
  ) {
    return session.edit(graph => setEditStatus(graph, nodeId, task, status, Date.now(), end), {
      record: false,
    })
  }

  async function carryOut(nodeId: Id, task: EditTask, order: PaidOrder): Promise<void> {
    const sources = tools(task.canvasId)
    const generationId = await orderEdit(sources, task, order)
    const results = await takeEdited(sources, task, generationId, order.signal)
    order.signal.throwIfAborted()
    const isStored = await session.edit(
      graph => {
        const ids = results.map((_, i) => resultIds(graph, task.requestId, i))
        const groupId = idFor(task.requestId, 'group')
        const now = order.isResumed ? undefined : Date.now()
        return deliverEditResult(graph, nodeId, task, results, ids, groupId, now, measures?.())
      },
      { record: false },
    )
    const [{ fault }] = results
    if (!isStored) session.setStatus('结果尚未保存，请查询原任务')
    else if (fault) session.setStatus(fault)
  }

  /** Waits for a task that `change` stores in its node. Resolves as soon as it is stored. */
  function begin(
    nodeId: Id,
    task: EditTask,
    change: (graph: Dataflow) => Dataflow,
    isResumed: boolean,
  ): Promise<boolean> {
    if (!isEditable() || task.canvasId !== now().canvasId || work.isWaiting(nodeId)) {
      return Promise.resolve(false)
    }
    // Nothing runs between the two lines, and what goes wrong here is for the caller.
    const before = now().graph
    const changed = change(before)
    const isNewCard = !indexOf(before).nodes.has(nodeId)
    const storing = session.edit(() => changed, {
      record: false,
      ...(!isResumed && { ranId: nodeId }),
    })
    const withdraw = (graph: Dataflow) =>
      isNewCard ? removeItems(graph, [nodeId]) : forgetEdit(graph, nodeId)

    startOrder(work, nodeId, {
      requestId: task.requestId,
      isSent: isResumed,
      failure: '生成失败',
      async carryOut(order) {
        const isStored = await storing
        if (!isStored && !isResumed) {
          // Whoever ordered it is told so and tries again.
          session.edit(withdraw, { record: false })
          return
        }
        if (!isStored) throw new Error('画布尚未保存，请稍后查询结果')
        order.signal.throwIfAborted()
        if (awaitsEdit(now().graph, nodeId, task)) await carryOut(nodeId, task, order)
      },
      noteEnd(end) {
        note(nodeId, task, end.status, end)
        if (isResumed && end.status === 'error') session.setStatus(end.error)
      },
    })
    return storing
  }

  const query = (nodeId: Id, task: EditTask) =>
    begin(nodeId, task, graph => setEditStatus(graph, nodeId, task, 'running', Date.now()), true)

  async function orderNew(
    task: EditTask,
    change: (graph: Dataflow, ids: { nodeId: Id; linkId: Id }) => Dataflow,
  ): Promise<boolean> {
    const ids = { nodeId: newId(), linkId: newId() }
    const storing = begin(ids.nodeId, task, graph => change(graph, ids), false)
    if (indexOf(now().graph).nodes.has(ids.nodeId)) reveal(ids.nodeId)
    return storing
  }

  const start: PictureEdits['start'] = async (nodeId, task) =>
    task.mode === 'expand'
      ? begin(nodeId, task, graph => beginExpansion(graph, nodeId, task), false)
      : orderNew(task, (graph, ids) => createEditResultNode(graph, nodeId, task, ids, measures?.()))

  /** Another service may sell the model by now, and be told otherwise of what is selected. */
  function modelNow(before: TaskModel): TaskModel {
    const model = catalog.state.getState().models.find(item => item.id === before.id)
    return model ? taskModel(model, pickResolution(model, before.defaultResolution)) : before
  }

  async function orderAgain(nodeId: Id, before: EditTask): Promise<boolean> {
    const fresh = { requestId: newId(), startedAt: Date.now(), model: modelNow(before.model) }
    if (before.mode !== 'expand') {
      if (!canMake(fresh.model, before.mode)) throw new Error('当前模型或线路不支持这项编辑')
      const node = indexOf(now().graph).nodes.get(nodeId)
      return start(node ? dataText(node, 'editSourceId') : '', { ...before, ...fresh })
    }
    const task = { ...before, ...fresh }
    return orderNew(task, (graph, ids) =>
      createExpandAgainNode(graph, nodeId, task, ids, measures?.()),
    )
  }

  return {
    start,
    tools,

    async control(nodeId, action) {
      const node = indexOf(now().graph).nodes.get(nodeId)
      const task = node && editTaskOf(node)
      const failure = '无法继续任务'
      try {
        if (!task || task.canvasId !== now().canvasId) throw new Error(failure)
        if (action === 'again') {
          if (!(await orderAgain(nodeId, task))) throw new Error(unsaved)
        } else if (action === 'query') {
          query(nodeId, task)
        } else if (work.isWaiting(nodeId)) {
          work.stop(nodeId)
        } else {
          note(nodeId, task, 'queued')
        }
      } catch (error) {
        session.setStatus(messageOf(error, failure))
      }
    },

    resume() {
      const { graph, canvasId } = now()
      if (!isEditable() || !canvasId) return
      for (const node of graph.nodes) {
        const task = node.status === 'running' ? editTaskOf(node) : undefined
        if (task?.canvasId === canvasId) query(node.id, task)
        const older = expandTaskOf(node)
        if (older?.canvasId === canvasId) {
          begin(node.id, older, present => beginExpansion(present, node.id, older), true)
        }
      }
      session.edit(backfillEditModelLabels, { record: false })
    },
  }
}
