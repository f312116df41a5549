import { newId } from '../new-id'
import type { ChatMessage } from '../types'

const keptMessages = 500

type Message = Pick<ChatMessage, 'id' | 'role' | 'content'>

const added = <T extends Message>(
  messages: readonly T[],
  role: Message['role'],
  text: string,
): (T | Message)[] => {
  const message = { id: newId(), role, content: text }
  return [...messages, message].slice(-keptMessages)
}

/**
 * The conversation with the user's next message; undefined for a blank text. With `retry` it is the conversation as
 * it stands, when the last word is the user's.
 */
export function addUserMessage<T extends Message>(
  messages: readonly T[],
  text: string,
  retry = false,
): (T | Message)[] | undefined {
  if (retry) return messages.at(-1)?.role === 'user' ? [...messages] : undefined
  const content = text.trim()
  return content ? added(messages, 'user', content) : undefined
}

export const addReply = <T extends Message>(messages: readonly T[], text: string) =>
  added(messages, 'assistant', text)

/** How text that is wired into a chat and text that is typed go together. */
export type TextSource = 'linked' | 'local' | 'append'

/** What is sent; undefined while both texts are there and nothing is chosen. */
export function chatText(linked: string, typed: string, source?: TextSource): string | undefined {
  const [a, b] = [linked.trim(), typed.trim()]
  if (source === 'local') return b
  if (source === 'append') return [a, b].filter(Boolean).join('\n')
  if (source === 'linked') return a
  return a && b ? undefined : a || b
}
