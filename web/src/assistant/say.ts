import { addToConversation } from '../model/assistant/conversation'
import type { AssistantMessage } from '../model/types'
import type { Assistant } from './state'

/** Stores a message as the last one of the conversation. */
export async function say({ editor, state }: Assistant, message: AssistantMessage): Promise<void> {
  if (message.role === 'assistant') state.setState({ heardId: message.id })
  const isStored = await editor.edit(graph => addToConversation(graph, message), { record: false })
  if (!isStored) throw new Error('对话尚未保存，请重试')
}
