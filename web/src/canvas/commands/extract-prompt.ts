import { extractPrompt } from '../../api/assistant'
import { messageOf } from '../../api/request'
import { promptTarget, writePrompt } from '../../model/graph/prompt-target'
import { serviceModelId } from '../../model/models/services'
import { cutText } from '../../model/text'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'
import { openTool } from './cards'

const promptLength = 7000

/** Describes a picture in words, and puts them where the picture's own prompt stands. */
export async function extractImagePrompt(editor: Editor, nodeId: Id, assetId: Id): Promise<void> {
  const { session, request, catalog } = editor
  const { graph, canvasId } = session.state.getState()
  if (!editor.isEditable() || !canvasId) return
  const target = promptTarget(graph, nodeId)
  if (!target) {
    if (openTool(editor, nodeId, 'image-prompt-extract')) {
      editor.notify('未连接生图节点，已添加提示词节点')
    }
    return
  }
  session.setRun(nodeId, { phase: 'generating' })
  try {
    const modelId = serviceModelId(catalog.state.getState(), 'chat')
    const style = { type: 'general', language: 'zh' }
    const prompt = await extractPrompt(request, canvasId, { assetId, modelId, style })
    await editor.edit(now => writePrompt(now, target.id, cutText(prompt, promptLength)))
    editor.select([target.id])
    editor.notify(
      target.kind === 'text-display' ? '提示词已提取到连接的文本节点' : '提示词已提取，可继续编辑',
    )
  } catch (error) {
    editor.notify(messageOf(error, '提示词提取失败，请重试'))
  }
  session.setRun(nodeId, null)
}
