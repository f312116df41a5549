import { askAssistant } from '../../api/assistant'
import { messageOf } from '../../api/request'
import { indexOf } from '../../model/flow/graph-index'
import { inputAssets } from '../../model/flow/values'
import { serviceModelId } from '../../model/models/services'
import { addReply, addUserMessage } from '../../model/nodes/chat'
import type { ChatMessage, Id } from '../../model/types'
import type { Editor } from '../editor'
import { changeNode } from './cards'

/** How many pictures go with a message. */
export const maxImages = 8

const bareTextOnly = '你的回复会原样交给下游节点使用。只输出正文，不要前言、解释或 Markdown。'

/** Asks for nothing but the text that other cards take over word for word, and pay for. */
const askForBareText = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.map((message, at) =>
    at === messages.length - 1
      ? { ...message, content: `${message.content}\n${bareTextOnly}` }
      : message,
  )

/**
 * Says something in the conversation of a node, or its last words once more when there is no text. Resolves when the
 * reply is there, with what went wrong if anything.
 */
export async function sendMessage(editor: Editor, nodeId: Id, text?: string): Promise<string> {
  const { session, request, catalog, work } = editor
  const { graph, canvasId } = session.state.getState()
  const node = indexOf(graph).nodes.get(nodeId)
  const messages = addUserMessage(node?.messages ?? [], text ?? '', text === undefined)
  if (!node || !canvasId || !messages) return ''
  /** What was said is no step: undo would take a paid answer away. */
  const say = (change: (before: ChatMessage[]) => ChatMessage[]) =>
    changeNode(
      editor,
      nodeId,
      item => ({ ...item, messages: change(item.messages ?? []) }),
      undefined,
      { record: false },
    )
  const ask = async ({ signal }: { signal: AbortSignal }) => {
    say(() => messages)
    try {
      const imageAssetIds = inputAssets(graph, nodeId, 'images').slice(0, maxImages)
      const modelId = node.modelId || serviceModelId(catalog.state.getState(), 'chat')
      const isGivenOn = graph.links.some(({ from }) => from.nodeId === nodeId)
      const said = isGivenOn ? askForBareText(messages) : messages
      const turn = { messages: said, imageAssetIds, modelId }
      const reply = await askAssistant(request, canvasId, turn, signal)
      say(before => addReply(before, reply))
      return ''
    } catch (error) {
      return signal.aborted ? '' : messageOf(error, 'AI 暂时无法回复')
    }
  }
  return (await work.start(nodeId, ask, { isOnlyHere: true })) ?? ''
}
