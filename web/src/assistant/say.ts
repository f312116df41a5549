import { addToConversation, withoutMessage } from '../model/assistant/conversation'
import type { AssistantMessage } from '../model/types'
import type { Assistant } from './state'

/**
 * Stores a message as the last one of the conversation. What the user said and cannot be stored is taken out again, as
 * it still stands in the field; an answer that arrived counts, and goes out with the next save.
 */
export async function say({ editor, state }: Assistant, message: AssistantMessage): Promise<void> {
  if (message.role === 'assistant') state.setState({ heardId: message.id })
  const isStored = await editor.edit(graph => addToConversation(graph, message), { record: false })
  if (isStored || message.role === 'assistant') return
  editor.edit(graph => withoutMessage(graph, message.id), { record: false })
  throw new Error('对话尚未保存，请重试')
}
