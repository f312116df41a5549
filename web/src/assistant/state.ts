import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import type { StoreApi } from 'zustand/vanilla'
import type { Editor } from '../canvas/editor'
import type { Pointed } from '../model/assistant/meant-cards'
import type { CostQuote } from '../model/assistant/plan'
import type { WorkflowReply } from '../model/assistant/reply'
import type { MediaKind, ModelDefaults } from '../model/models/catalog'
import type { AssistantMessage, Id } from '../model/types'

/** How far the assistant may go: `auto` tells by the words, and asks before anything costs money. */
export type ChatMode = 'auto' | 'discuss' | 'plan' | 'run'

/** One wish on its way, from the user's message to the results. */
export interface Turn {
  /** The user's message: the last one of the conversation, or about to be. */
  message: AssistantMessage
  /** Plans that cost money run without a question. */
  isTrusted: boolean
  /** A plain edit of a marked picture, which needs no model to plan it. */
  isPlainEdit: boolean
  /** See `Pointed`; also when the user has put the references together himself. */
  hasSelected?: boolean
  /** Why the last plan for this wish could not be carried out; the model is told. */
  fault?: string
  /** The cards whose pictures the model has to see for this wish, as it has said. */
  looked?: readonly Id[]
  /** The plan that waited for the user when this was said: it is to be changed. */
  waiting?: WorkflowReply
}

/** A plan that the user has not agreed to yet. Everything is kept as it was when it was priced. */
export interface Approval {
  /** The message that shows the plan. */
  messageId: Id
  turn: Turn
  reply: WorkflowReply
  modelDefaults: ModelDefaults
  quote: CostQuote
  /** What it works with, and the key of the graph for which it was made; see `graphKey`. */
  nodeIds: ReadonlySet<Id>
  key: string
}

export interface AssistantState extends Pointed {
  /** Shows the whole conversation. */
  isOpen: boolean
  draft: string
  /**
   * What was selected when the draft was left unsent. It goes along, but is selected only when the user goes on writing: until
   * then no key may mean it.
   */
  leftSelected: readonly Id[]
  mode: ChatMode
  media: MediaKind
  /** For the next message only. */
  chosenModels: Partial<Record<MediaKind | 'chat', Id>>
  /** For edits of a marked picture. */
  editModel: { modelId?: Id; resolution?: string }
  approval: Approval | null
  /** What the turn under way does; empty when there is none. */
  progress: string
  /** The node that the turn runs, or ran last. */
  nodeId: Id | null
  /** `retry` is the turn that can be tried again; `isUnset` tells that no model is there to answer. */
  failure: { text: string; retry?: Turn; isUnset?: boolean } | null
  /** The answer whose questions the user does not want to hear. */
  skippedId: Id | null
  /** The answer that came last while this canvas was open. */
  heardId: Id | null
}

/** The assistant of one open canvas. Like the editor it works without React. */
export interface Assistant {
  editor: Editor
  state: StoreApi<AssistantState>
}

const Context = createContext<Assistant | null>(null)

export const AssistantProvider = Context.Provider

export function useAssistant(): Assistant {
  const assistant = useContext(Context)
  if (!assistant) throw new Error('not inside the assistant')
  return assistant
}

export function useAssistantState<T>(slice: (state: AssistantState) => T): T {
  return useStore(useAssistant().state, slice)
}
