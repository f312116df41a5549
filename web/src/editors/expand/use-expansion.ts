import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { messageOf } from '../../api/request'
import { runExpansion } from '../../canvas/commands/expand'
import { useEditor } from '../../canvas/editor'
import { revealNode } from '../../canvas/view-commands'
import { readExpandLayout, targetSize } from '../../model/edits/expand-layout'
import { type ExpandTask, expandTaskOf, taskModel } from '../../model/edits/tasks'
import { indexOf } from '../../model/flow/graph-index'
import type { Size } from '../../model/geometry/box'
import { keepExpandTask } from '../../model/graph/expansions'
import { canOutpaint } from '../../model/models/capabilities'
import type { ModelEntry } from '../../model/models/catalog'
import { modelOnCanvas } from '../../model/models/traits'
import { newId } from '../../model/new-id'
import type { DataflowNode, Id } from '../../model/types'
import type { Task } from '../../runs/running-work'

/** The frame is drawn; the order is under way; its result is being stored; or it was stopped or has failed. */
type Phase = 'range' | 'running' | 'adopting' | 'error'

interface State {
  phase: Phase
  error: string
}

export interface Expansion extends State {
  /** The order that the node holds: it is asked for, never placed again. */
  task?: ExpandTask
  preview?: string
  featherPercent: number
  models: ModelEntry[]
  model?: ModelEntry
  start(): void
  stop(): void
  /** Forgets the order and goes back to the frame. */
  adjust(): void
}

const featherPercent = 5

/** The order of one expand node, from the frame to the enlarged picture. An order found on the node is taken up. */
export function useExpansion(
  node: DataflowNode,
  assetId: Id | undefined,
  picture: Size | undefined,
): Expansion {
  const editor = useEditor()
  const { session, work, runner } = editor
  const catalog = useStore(editor.catalog.state)
  const models = catalog.models.filter(model => canOutpaint(model) && modelOnCanvas(model))
  const wanted = node.modelId || catalog.modelDefaults.image
  const model = models.find(({ id }) => id === wanted) ?? (node.modelId ? undefined : models[0])
  const task = expandTaskOf(node)
  const [{ phase, error }, setState] = useState<State>({
    phase: task && task.assetId === assetId ? 'running' : 'range',
    error: '',
  })
  const [preview, setPreview] = useState<string>()
  const leaving = useRef(new AbortController())

  async function plan(): Promise<ExpandTask | undefined> {
    const canvasId = await session.ensureCanvas()
    if (!canvasId) throw new Error('请先保存画布')
    if (!assetId || !picture || !model) return undefined
    const layout = readExpandLayout(node)
    const { width, height } = targetSize(picture, layout.margins)
    return {
      mode: 'expand',
      requestId: newId(),
      canvasId,
      assetId,
      targetWidth: width,
      targetHeight: height,
      layout,
      featherPercent,
      description: '',
      startedAt: Date.now(),
      model: taskModel(model, model.defaultResolution),
    }
  }

  function stopped(): State {
    const now = indexOf(session.state.getState().graph).nodes.get(node.id)
    const isOrdered = now !== undefined && expandTaskOf(now) !== undefined
    return isOrdered
      ? { phase: 'error', error: '已停止等待，可继续查询本次生成。' }
      : { phase: 'range', error: '' }
  }

  function start(): void {
    const { signal } = leaving.current
    const run = async (running: Task) => {
      setState({ phase: 'running', error: '' })
      let unwatch = () => {}
      try {
        const order = task ?? (await plan())
        if (order) unwatch = runner.progress.watch(order.requestId, running.tell)
        await runExpansion(editor, node.id, order, {
          signal: running.signal,
          onPreview(blob) {
            setPreview(URL.createObjectURL(blob))
            setState({ phase: 'adopting', error: '' })
          },
        })
        editor.close(node.id)
        revealNode(editor, node.id)
      } catch (failure) {
        setPreview(undefined)
        setState(
          running.signal.aborted
            ? stopped()
            : { phase: 'error', error: messageOf(failure, '生成失败') },
        )
      } finally {
        unwatch()
      }
    }
    work.start(node.id, run, { signal })
  }

  async function adjust(): Promise<void> {
    const isStored = await session.edit(graph => keepExpandTask(graph, node.id, null), {
      record: false,
    })
    setState(
      isStored
        ? { phase: 'range', error: '' }
        : { phase: 'error', error: '扩图结果状态尚未保存，请重试' },
    )
  }

  const resume = useRef(() => {
    if (phase === 'running') start()
  })
  useEffect(() => {
    leaving.current = new AbortController()
    resume.current()
    return () => leaving.current.abort()
  }, [])
  useEffect(() => () => URL.revokeObjectURL(preview ?? ''), [preview])

  return {
    phase,
    error,
    task,
    preview,
    featherPercent: task?.featherPercent ?? featherPercent,
    models,
    model,
    start,
    stop: () => work.stop(node.id),
    adjust,
  }
}
