import { extractPrompt, type PromptStyle } from '../../api/assistant'
import { messageOf } from '../../api/request'
import { indexOf } from '../../model/flow/graph-index'
import { inputAssets } from '../../model/flow/values'
import { promptTarget, writePrompt } from '../../model/graph/prompt-target'
import { CanvasLimits } from '../../model/limits'
import { serviceModelId } from '../../model/models/services'
import { dataText } from '../../model/nodes/node-data'
import { cutText } from '../../model/text'
import type { DataflowNode, Id } from '../../model/types'
import type { EditOptions } from '../../store/session'
import type { Editor } from '../editor'
import { changeNode, openTool } from './cards'

const failed = '提示词提取失败，请重试'

/** An answer is no step of the user, unless it takes the place of words: undo brings those back. */
const stepOver = (node: DataflowNode) => ({ record: Boolean(node.prompt) })

/** Describes a picture in words, and puts them where the picture's own prompt stands. */
export async function extractImagePrompt(editor: Editor, nodeId: Id, assetId: Id): Promise<void> {
  const { session, request, catalog, work } = editor
  const { graph, canvasId } = session.state.getState()
  if (!editor.isEditable() || !canvasId) return
  const target = promptTarget(graph, nodeId)
  if (!target) {
    if (openTool(editor, nodeId, 'image-prompt-extract')) {
      editor.notify('已添加“图像提示词”节点，请点“提取提示词”')
    }
    return
  }
  const describe = async () => {
    try {
      const modelId = serviceModelId(catalog.state.getState(), 'chat')
      const style = { type: 'general', language: 'zh' }
      const prompt = await extractPrompt(request, canvasId, { assetId, modelId, style })
      const present = indexOf(session.state.getState().graph).nodes.get(target.id) ?? target
      await editor.edit(now => writePrompt(now, target.id, prompt), stepOver(present))
      editor.select([target.id])
      editor.notify(
        target.kind === 'text-display'
          ? '提示词已提取到连接的文本节点'
          : '提示词已提取，可继续编辑',
        { isSuccess: true },
      )
    } catch (error) {
      editor.notify(messageOf(error, failed))
    }
  }
  await work.start(nodeId, describe, { isOnlyHere: true })
}

export const promptStyleOf = (node: DataflowNode): PromptStyle => ({
  type: dataText(node, 'promptType') || 'general',
  language: dataText(node, 'promptLanguage') || 'zh',
})

/** Describes the picture that is wired into a prompt node. Another picture makes a late answer worthless. */
export async function extractNodePrompt(editor: Editor, nodeId: Id): Promise<void> {
  const { session, request, catalog, work } = editor
  const canvasId = await session.ensureCanvas()
  const pictureNow = () => inputAssets(session.state.getState().graph, nodeId, 'image')[0]
  const node = indexOf(session.state.getState().graph).nodes.get(nodeId)
  const assetId = pictureNow()
  if (!canvasId || !node) return

  const note = (fields: Partial<DataflowNode>, options: EditOptions) =>
    changeNode(editor, nodeId, item => ({ ...item, ...fields }), undefined, options)
  const describe = async ({ signal }: { signal: AbortSignal }) => {
    const unwatch = session.state.subscribe(({ graph }, before) => {
      if (graph !== before.graph && pictureNow() !== assetId) work.stop(nodeId)
    })
    try {
      const modelId = node.modelId || serviceModelId(catalog.state.getState(), 'chat')
      const style = promptStyleOf(node)
      const prompt = await extractPrompt(request, canvasId, { assetId, modelId, style }, signal)
      const present = indexOf(session.state.getState().graph).nodes.get(nodeId) ?? node
      note({ prompt, status: 'ready', error: undefined }, stepOver(present))
    } catch (failure) {
      if (signal.aborted) return
      const error = cutText(messageOf(failure, failed), CanvasLimits.errorLength)
      note({ status: 'error', error }, { record: false })
    } finally {
      unwatch()
    }
  }
  await work.start(nodeId, describe, { isOnlyHere: true })
}
