import { type Recording, transcribe } from '../../api/media'
import { indexOf } from '../../model/flow/graph-index'
import { updateNode } from '../../model/graph/edit'
import { newId } from '../../model/new-id'
import { dataText, withData } from '../../model/nodes/node-data'
import type { Dataflow, DataflowNode, Id } from '../../model/types'
import { startOrder } from '../../runs/paid-order'
import { waitForSpeech } from '../../runs/wait-for-speech'
import type { Editor } from '../editor'
import { changeNode } from './cards'
import { letGo } from './let-go'

const unrecorded = { record: false }

const keepOrder = (graph: Dataflow, nodeId: Id, transcriptOrder: string | null): Dataflow =>
  updateNode(graph, nodeId, node => withData(node, { transcriptOrder }))

/** The request that the card has stored for this recording; a new one is stored before anything is ordered. */
async function requestFor({ session }: Editor, nodeId: Id, recording: Recording): Promise<Id> {
  const node = indexOf(session.state.getState().graph).nodes.get(nodeId)
  const stored = node && dataText(node, 'transcriptOrder')
  const { requestId: known, ...recorded } = stored ? JSON.parse(stored) : {}
  if (known && JSON.stringify(recorded) === JSON.stringify(recording)) return known
  const requestId = newId()
  const order = JSON.stringify({ requestId, ...recording })
  const isStored = await session.edit(graph => keepOrder(graph, nodeId, order), unrecorded)
  if (!isStored) throw new Error('转写任务尚未保存，未提交')
  return requestId
}

/** Writes down what is said on a card's recording. It costs money, so an order from before is asked for first. */
export async function transcribeCard(
  editor: Editor,
  nodeId: Id,
  recording: Recording,
): Promise<void> {
  const { session, request, work } = editor
  const { canvasId } = session.state.getState()
  if (!canvasId) return
  const forget = (graph: Dataflow) => keepOrder(graph, nodeId, null)

  const end = await startOrder(work, nodeId, {
    failure: '转写失败',
    async carryOut(order) {
      order.requestId = await requestFor(editor, nodeId, recording)
      const ask = () => transcribe(request, canvasId, order.requestId, recording, order.signal)
      const transcript = await waitForSpeech(order, ask)
      if (!transcript) {
        session.edit(forget, unrecorded)
        return editor.notify('没有听到说话声，未写入文字')
      }
      const place = (node: DataflowNode) =>
        withData(node, { transcriptOrder: null }, { transcript })
      const isStored = await changeNode(editor, nodeId, place, 'transcript', unrecorded)
      const said = isStored ? '转写已保存，可从文字端口输出' : '转写尚未保存，请重试保存'
      editor.notify(said, { isSuccess: isStored })
    },
    noteEnd({ status, error, isOver }) {
      if (isOver) session.edit(forget, unrecorded)
      if (status === 'error') editor.notify(error)
    },
  })
  if (end?.isUnknown && (await letGo(editor, nodeId, forget))) {
    return transcribeCard(editor, nodeId, recording)
  }
}
