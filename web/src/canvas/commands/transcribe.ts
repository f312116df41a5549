import type { Recording } from '../../api/media'
import { messageOf } from '../../api/request'
import type { DataflowNode, Id } from '../../model/types'
import { writeDown } from '../../runs/transcription'
import type { Editor } from '../editor'
import { changeNode } from './cards'

/** Writes down what is said on a card's recording. */
export async function transcribeCard(
  editor: Editor,
  nodeId: Id,
  recording: Recording,
): Promise<void> {
  const { session, request, work } = editor
  const { canvasId } = session.state.getState()
  if (!canvasId) return
  const write = async () => {
    try {
      const transcript = await writeDown(request, canvasId, recording)
      const change = (item: DataflowNode) => ({ ...item, transcript })
      changeNode(editor, nodeId, change, 'transcript', { record: false })
      editor.notify('转写已保存，可从文字端口输出')
    } catch (error) {
      editor.notify(messageOf(error, '转写失败'))
    }
  }
  await work.start(nodeId, write, { isOnlyHere: true })
}
