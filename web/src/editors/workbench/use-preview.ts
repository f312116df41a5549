import { useEffect, useRef, useState } from 'react'
import {
  adoptLocalPreview,
  forgetPreviewTask,
  startLocalPreview,
} from '../../canvas/commands/local-previews'
import { useEditor } from '../../canvas/editor'
import { localPreviewOf } from '../../model/edits/local-image'
import { previewTaskOf } from '../../model/edits/tasks'
import { pendingPreview } from '../../model/graph/local-previews'
import type { DataflowNode, Id } from '../../model/types'
import { useGraph, useSession } from '../../store/use-session'

/** The order and the result that a node holds for a picture until it is adopted. An order found there is taken up. */
export function usePreview(node: DataflowNode, assetId: Id) {
  const editor = useEditor()
  const { session, work } = editor
  const task = previewTaskOf(node, assetId)
  const preview = localPreviewOf(node, assetId)
  const progress = useSession(session, ({ runs }) => runs.get(node.id))
  const failure = useGraph(session, graph => pendingPreview(graph, node.id, assetId)?.error)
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
    preview,
    progress,
    failure,
    /** The result lies on the table, not the picture that it was made of. */
    isShown: preview !== undefined && !isSourceShown,
    toggle: () => showSource(!isSourceShown),
    query,
    stop: () => work.stop(node.id),
    async forget() {
      if (task && !(await forgetPreviewTask(editor, node.id, assetId))) {
        throw new Error('任务状态尚未保存，请重试')
      }
    },
    async adopt() {
      if (preview && !(await adoptLocalPreview(editor, node.id, preview))) {
        throw new Error('结果尚未保存，请重试')
      }
    },
  }
}

export type Preview = ReturnType<typeof usePreview>
