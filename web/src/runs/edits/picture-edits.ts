import { canvasAssetUrl } from '../../api/assets'
import { messageOf } from '../../api/request'
import { type EditTask, editTaskOf } from '../../model/edits/tasks'
import { indexOf } from '../../model/flow/graph-index'
import type { Measures } from '../../model/geometry/items'
import { resultIds } from '../../model/graph/edit'
import {
  awaitsEdit,
  backfillEditModelLabels,
  createEditResultNode,
  createExpandAgainNode,
  deliverEditResult,
  setEditStatus,
} from '../../model/graph/edit-results'
import { idFor, newId } from '../../model/new-id'
import { dataText } from '../../model/nodes/node-data'
import type { Dataflow, Id } from '../../model/types'
import type { CanvasSession } from '../../store/session'
import { measurePicture } from '../draw'
import { buildOutpaintFrame } from '../outpaint'
import { workOnPicture } from '../picture-work'
import type { RunningWork, Task } from '../running-work'
import type { EditTools } from './forms'
import { orderEdit, takeEdited } from './order'

export type EditAction = 'stop' | 'query' | 'again'

/**
 * The paid edits of pictures on one open canvas. An editor only describes what it wants as an `EditTask`; from then on
 * its result node shows how it goes, and the editor may close.
 */
export interface PictureEdits {
  /**
   * Stores the task in a new node beside its source and orders it. Resolves as soon as it is stored; false when it
   * could not be, and then nothing was ordered. Rejects with a text for the user when there is no place for a result.
   */
  start(sourceNodeId: Id, task: Exclude<EditTask, { mode: 'expand' }>): Promise<boolean>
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
  const { session, work, request, isEditable, measures, reveal } = options
  const { pixels = { workOnPicture, buildOutpaintFrame, measure: measurePicture } } = options
  const now = () => session.state.getState()
  const tools = (canvasId: Id): EditTools => ({
    request,
    assetUrl: assetId => canvasAssetUrl(canvasId, assetId),
    pixels,
  })

  function note(nodeId: Id, task: EditTask, status: 'running' | 'queued' | 'error', error = '') {
    return session.edit(graph => setEditStatus(graph, nodeId, task, status, Date.now(), error), {
      record: false,
    })
  }

  async function carryOut(nodeId: Id, task: EditTask, { signal }: Task, isResumed: boolean) {
    const sources = tools(task.canvasId)
    const generationId = await orderEdit(sources, task, { signal, isResumed })
    const results = await takeEdited(sources, task, generationId, signal)
    signal.throwIfAborted()
    const isStored = await session.edit(
      graph => {
        const ids = results.map((_, i) => resultIds(graph, task.requestId, i))
        const groupId = idFor(task.requestId, 'group')
        const now = Date.now()
        return deliverEditResult(graph, nodeId, task, results, ids, groupId, now, measures?.())
      },
      { record: false },
    )
    if (!isStored) session.setStatus('结果尚未保存，请查询原任务')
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
    const changed = change(now().graph)
    const storing = session.edit(() => changed, { record: false })

    const wait = async (running: Task) => {
      try {
        if (!(await storing)) throw new Error(unsaved)
        running.signal.throwIfAborted()
        if (awaitsEdit(now().graph, nodeId, task)) await carryOut(nodeId, task, running, isResumed)
      } catch (error) {
        if (running.signal.aborted) return
        const message = messageOf(error, '生成失败')
        running.release()
        note(nodeId, task, 'error', message)
        if (isResumed) session.setStatus(message)
      }
    }
    work.start(nodeId, wait, { onStop: () => note(nodeId, task, 'queued') })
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

  const start: PictureEdits['start'] = (sourceNodeId, task) =>
    orderNew(task, (graph, ids) =>
      createEditResultNode(graph, sourceNodeId, task, ids, measures?.()),
    )

  async function orderAgain(nodeId: Id, before: EditTask): Promise<boolean> {
    const fresh = { requestId: newId(), startedAt: Date.now() }
    if (before.mode !== 'expand') {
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
      }
      session.edit(backfillEditModelLabels, { record: false })
    },
  }
}
