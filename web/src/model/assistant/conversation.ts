import { CanvasLimits } from '../limits'
import { cutText } from '../text'
import type {
  AssistantMessage,
  AssistantQuestion,
  AssistantReferences,
  Dataflow,
  Id,
} from '../types'
import { isRunStep, type PlanStep } from './plan'

const keptMessages = 500
const noMessages: readonly AssistantMessage[] = []

export const conversationOf = ({ assistant }: Dataflow): readonly AssistantMessage[] =>
  assistant?.messages ?? noMessages

export function addToConversation(graph: Dataflow, message: AssistantMessage): Dataflow {
  const messages = [...conversationOf(graph), message].slice(-keptMessages)
  return { ...graph, assistant: { ...graph.assistant, messages } }
}

export function withoutMessage(graph: Dataflow, messageId: Id): Dataflow {
  const messages = conversationOf(graph).filter(({ id }) => id !== messageId)
  return { ...graph, assistant: { ...graph.assistant, messages } }
}

/** Which model answers from now on; none for the default. */
export function chooseChatModel(graph: Dataflow, modelId: Id | undefined): Dataflow {
  return { ...graph, assistant: { messages: [...conversationOf(graph)], modelId } }
}

export function changeMessage(
  graph: Dataflow,
  messageId: Id,
  change: (message: AssistantMessage) => AssistantMessage,
): Dataflow {
  const messages = conversationOf(graph).map(message =>
    message.id === messageId ? change(message) : message,
  )
  return { ...graph, assistant: { ...graph.assistant, messages } }
}

export const changePlanStep = (
  graph: Dataflow,
  messageId: Id,
  change: (step: PlanStep) => PlanStep,
): Dataflow =>
  changeMessage(graph, messageId, message =>
    message.plan
      ? { ...message, plan: { ...message.plan, steps: message.plan.steps.map(change) } }
      : message,
  )

/** What belongs to the question at hand: nothing from before the last change of topic is sent. */
export function currentTopic(messages: readonly AssistantMessage[]): readonly AssistantMessage[] {
  const start = messages.findLastIndex(
    ({ role, references, selectedAnswers }) =>
      role === 'user' && references?.newTopic === true && !selectedAnswers,
  )
  return start > 0 ? messages.slice(start) : messages
}

/** The user's last word before an answer. */
export function questionBefore(
  messages: readonly AssistantMessage[],
  messageId: Id,
): AssistantMessage | undefined {
  const at = messages.findIndex(({ id }) => id === messageId)
  return messages.slice(0, Math.max(0, at)).findLast(({ role }) => role === 'user')
}

/** What a model is told of a step. Whatever was ordered and has no certain end may have been paid. */
function stepState({ id, status, reason }: PlanStep): string {
  if (isRunStep(id) && (status === 'running' || status === 'stopped')) {
    return '已提交，结果未知，不要重新生成'
  }
  const states = {
    waiting: '未执行',
    running: '已中断',
    done: '已完成',
    failed: reason ? `失败，原因：${reason}` : '失败',
    stopped: '已停止',
  }
  return states[status]
}

/** What was asked, with its choices: the user may answer “第二种”. */
const asked = ({ prompt, options }: AssistantQuestion): string =>
  `可选项 · ${prompt} ${options.map(({ label }, at) => `${at + 1}. ${label}`).join('；')}`

/** An answer with what it asked, and what became of its plan, or the model would take all of it for done. */
export function withPlanState(message: AssistantMessage): AssistantMessage {
  const { plan, questions = [] } = message
  const content = [message.content, ...questions.map(asked)].join('\n')
  if (!plan) return questions.length > 0 ? { ...message, content } : message
  const steps = plan.steps.map(step => `- ${step.label}：${stepState(step)}`)
  const lines = [content, `计划“${plan.title}”的执行情况：`, ...steps]
  return { ...message, content: cutText(lines.join('\n'), CanvasLimits.textLength) }
}

const sameIds = (a: readonly Id[] = [], b: readonly Id[] = []) =>
  a.length === b.length && a.every(id => b.includes(id))

export const hasSamePictures = (
  a: AssistantReferences | undefined,
  b: AssistantReferences | undefined,
): boolean => sameIds(a?.assetIds, b?.assetIds)

export interface FoundMessage {
  id: Id
  role: AssistantMessage['role']
  before: string
  hit: string
  after: string
}

/** Everything that can be read of a message. */
function textsOf({ content, questions = [], plan }: AssistantMessage, answers: string[]): string {
  return [
    content,
    ...questions.map(({ prompt }) => prompt),
    ...answers,
    ...(plan ? [plan.title, ...plan.steps.map(({ label }) => label)] : []),
  ].join('\n')
}

/** Messages with these words, the newest first; without any, what the user has asked so far. */
export function searchConversation(
  messages: readonly AssistantMessage[],
  query: string,
): FoundMessage[] {
  const wanted = query.trim().toLowerCase()
  const found = messages.flatMap((message, at): FoundMessage[] => {
    const { id, role, selectedAnswers } = message
    // Answers are found with the questions that they belong to.
    if (selectedAnswers || (!wanted && role === 'assistant')) return []
    const answers = message.questions ? Object.values(messages[at + 1]?.selectedAnswers ?? {}) : []
    const text = textsOf(message, answers.flat()).replace(/\s+/g, ' ')
    const start = text.toLowerCase().indexOf(wanted)
    if (start < 0) return []
    const end = start + wanted.length
    const before = text.slice(Math.max(0, start - 10), start)
    return [
      {
        id,
        role,
        before: start > 10 ? `…${before}` : before,
        hit: text.slice(start, end),
        after: text.slice(end, end + 80),
      },
    ]
  })
  return found.reverse()
}
