import { useEffect, useRef, useState } from 'react'
import { letGo } from '../../canvas/commands/let-go'
import {
  adoptLocalPreview,
  forgetPreviewTask,
  startLocalPreview,
} from '../../canvas/commands/local-previews'
import { useEditor } from '../../canvas/editor'
import { localPreviewOf } from '../../model/edits/local-image'
import { type ImageEditTask, previewTaskOf } from '../../model/edits/tasks'
import { pendingPreview } from '../../model/graph/local-previews'
import type { Dataflow } from '../../model/types'
import { useGraph, useSession } from '../../store/use-session'
import type { BenchProps } from './bench'

/**
 * The order and the result that a node holds for a picture until it is adopted. An order found there is taken up.
 * Nothing of it counts for edits whose result goes to a card of its own.
 */
export function usePreview({ node, assetId, isPreview }: BenchProps) {
  const editor = useEditor()
  const { session, work } = editor
  const task = isPreview ? previewTaskOf(node, assetId) : undefined
  const result = isPreview ? localPreviewOf(node, assetId) : undefined
  const progress = useSession(session, ({ runs }) => (isPreview ? runs.get(node.id) : undefined))
  const card = useGraph(session, graph => pendingPreview(graph, node.id, assetId))
  const [isSourceShown, showSource] = useState(false)

  const query = async () => {
    if (task) await startLocalPreview(editor, node.id, task, true)
  }
  const resume = useRef(query)
  useEffect(() => {
    resume.current().catch(() => {})
  }, [])

  return {
    task,
    result,
    progress,
    failure: isPreview ? card?.error : undefined,
    /** The result lies on the table, not the picture that it was made of. */
    isShown: result !== undefined && !isSourceShown,
    toggle: () => showSource(!isSourceShown),
    query,
    stop: () => work.stop(node.id),
    /** Orders anew; the order from before is given up. False when the user keeps that. */
    async replace(ordered: ImageEditTask) {
      const forget = (graph: Dataflow) => forgetPreviewTask(graph, node.id, assetId)
      if (task && !(await letGo(editor, node.id, forget))) return false
      await startLocalPreview(editor, node.id, ordered, false)
      return true
    },
    async adopt() {
      if (result && !(await adoptLocalPreview(editor, node.id, result))) {
        throw new Error('结果尚未保存，请重试')
      }
    },
  }
}

export type Preview = ReturnType<typeof usePreview>
