import { askAssistant, isRefusal } from '../api/assistant'
import { messageOf, RequestError } from '../api/request'
import { adjustEdit, forceModel, markedEditPlan } from '../model/assistant/adjust'
import { type AppliedWorkflow, tryWorkflow } from '../model/assistant/apply'
import { conversationOf, currentTopic, withPlanState } from '../model/assistant/conversation'
import { fitReply } from '../model/assistant/fit'
import { graphKey, plannedNodes } from '../model/assistant/graph-key'
import { forbidsChange, isSmallTalk } from '../model/assistant/intent'
import { lastResults, topicTexts } from '../model/assistant/meant-cards'
import { planSteps, planTitle, quoteCost } from '../model/assistant/plan'
import { appendTextReferences } from '../model/assistant/references'
import {
  invalidReply,
  isDestructive,
  isTalk,
  parseWorkflowReply,
  planText,
  type WorkflowReply,
} from '../model/assistant/reply'
import { indexOf } from '../model/flow/graph-index'
import { CanvasLimits } from '../model/limits'
import type { ModelDefaults } from '../model/models/catalog'
import { serviceModelId } from '../model/models/services'
import { newId } from '../model/new-id'
import { characterCount } from '../model/text'
import type { AssistantMessage, Dataflow, Id } from '../model/types'
import { checkRunsAhead } from '../runs/check-plan'
import { applyOptions, carryOut, NodeStopped } from './carry-out'
import { checkReferences, hasChosenPictures, picturesOf, picturesWithThoseOf } from './references'
import { say } from './say'
import type { Approval, Assistant, Turn } from './state'

/** The assistant's work among that of the canvas. */
const workId = 'assistant'

/** What a model hears of a reply that was none. */
const brokenContract = '内容不是约定的 JSON，或超出了约定的数量和取值'

const graphNow = ({ editor }: Assistant): Dataflow => editor.session.state.getState().graph

export const stopTurn = ({ editor }: Assistant): void => editor.work.stop(workId)

interface Task {
  signal: AbortSignal
  /** What to do when it fails; none once trying again would do something twice. */
  retry?: Turn
}

/** Does one thing at a time for the assistant and says how it failed. */
async function work(
  { editor, state }: Assistant,
  progress: string,
  act: (task: Task) => Promise<void>,
): Promise<void> {
  if (state.getState().progress) return
  state.setState({ progress, nodeId: null, failure: null })
  const run = async ({ signal }: { signal: AbortSignal }) => {
    const task: Task = { signal }
    try {
      await act(task)
      state.setState({ progress: '' })
    } catch (error) {
      const stopped =
        error instanceof NodeStopped
          ? '已停止等待。已提交的任务可在节点中查询，后续步骤未执行。'
          : '已停止本次对话。'
      const text = signal.aborted ? stopped : messageOf(error, 'AI 暂时无法回复，请重试')
      const isUnset = error instanceof RequestError && error.status === 503
      state.setState({ progress: '', failure: { text, retry: task.retry, isUnset } })
    }
  }
  await editor.work.start(workId, run, { isOnlyHere: true })
}

const answer = (content: string, fields: Partial<AssistantMessage> = {}): AssistantMessage => ({
  id: newId(),
  role: 'assistant',
  content,
  ...fields,
})

/**
 * Takes a wish from the user's message to an answer, a plan that waits for the user, or results on the canvas. With
 * `isStored` the message stands in the conversation already. `onStored` is called as soon as it does.
 */
export function takeTurn(
  assistant: Assistant,
  turn: Turn,
  { isStored = false, onStored }: { isStored?: boolean; onStored?: () => void } = {},
): Promise<void> {
  const { references = {} } = turn.message
  return work(assistant, references.review ? '正在规划…' : '正在思考…', async task => {
    const canvasId = await assistant.editor.session.ensureCanvas()
    if (!canvasId) throw new Error('请先保存画布')
    const isAgain = isStored || turn.message.selectedAnswers !== undefined
    if (isAgain) checkReferences(graphNow(assistant), references)
    if (!isStored) await say(assistant, turn.message)
    onStored?.()
    if (!turn.isPlainEdit) task.retry = turn

    try {
      await converse(assistant, canvasId, turn, task)
    } catch (error) {
      const isInvalid = error instanceof Error && error.message === invalidReply
      if (isInvalid && task.retry) task.retry = { ...task.retry, fault: brokenContract }
      // A model that does not want to has answered.
      if (!isRefusal(error)) throw error
      await say(assistant, answer(error.message))
    }
  })
}

async function converse(assistant: Assistant, canvasId: Id, turn: Turn, task: Task): Promise<void> {
  if (turn.message.references?.discussion) {
    await say(assistant, answer(await ask(assistant, canvasId, turn, task.signal)))
    return
  }
  const before = graphNow(assistant)
  const modelDefaults = defaultsFor(assistant, turn)
  const answerTo = async (asked: Turn) => {
    const text = await ask(assistant, canvasId, asked, task.signal, modelDefaults)
    task.signal.throwIfAborted()
    return parseWorkflowReply(text)
  }
  let asked = turn
  let reply = turn.isPlainEdit ? plainEdit(assistant, turn) : await answerTo(turn)
  // Also when there is nothing more to see: so far it has only said that it will look.
  if (isTalk(reply) && reply.look.length > 0) {
    assistant.state.setState({ progress: '正在看图…' })
    asked = { ...turn, looked: reply.look }
    task.retry = asked
    reply = await answerTo(asked)
    if (isTalk(reply) && reply.look.length > 0 && reply.questions.length === 0) {
      throw new Error('AI 没有认出要用的图片，请先选中它，再重新发送。')
    }
  }
  await receive(assistant, asked, reply, { before, modelDefaults }, task)
}

/** The models that new nodes take: those of the settings, or those chosen for this turn. */
function defaultsFor({ editor }: Assistant, { message }: Turn): ModelDefaults {
  const { modelDefaults } = editor.catalog.state.getState()
  const { imageModelId, videoModelId } = message.references ?? {}
  return {
    ...modelDefaults,
    ...(imageModelId && { image: imageModelId }),
    ...(videoModelId && { video: videoModelId }),
  }
}

const planRequest =
  '[计划模式] 有关键分歧时先用 questions 确认；信息足够时返回完整画布操作和 plan，由客户端等待确认。用将来时说明方案，不要宣称已执行。'

/** The wish as the model gets it, with what it has to know beside it. */
function wordsOf(graph: Dataflow, { message, fault, looked, waiting }: Turn): string {
  const { content, references = {} } = message
  const { selectedNodeIds = [], addedNodeIds: addedIds = [] } = references
  const isPlanned = !references.discussion
  // What was named by “@” would look like one more selected card.
  const isPicked = addedIds.length > 0 && selectedNodeIds.some(id => !addedIds.includes(id))
  const write = (plan?: WorkflowReply) =>
    [
      isPlanned && references.review && planRequest,
      content,
      isPlanned &&
        isPicked &&
        `这句话特意引用了节点 ${JSON.stringify(addedIds)}，首先指它们；其他选中的节点和刚生成的结果，按这句话的意思判断是否要用。`,
      plan && `上面的计划还没有执行，内容是 ${planText(plan)}。要改它时返回改好的整份计划。`,
      looked &&
        '能附上的图片都已附上，请完成这个要求，不要再返回 look。仍然认不出要用哪一张时才提问。',
      fault && `上一次返回的计划无法执行：${fault}。请改正后重新返回。`,
    ]
      .filter(Boolean)
      .join('\n')
  const text = write(isPlanned ? waiting : undefined)
  const fitting = characterCount(text) > CanvasLimits.textLength ? write() : text
  return appendTextReferences(fitting, graph, references, topicTexts(graph))
}

/** One answer of the model. With `modelDefaults` it may change the canvas. */
function ask(
  { editor }: Assistant,
  canvasId: Id,
  turn: Turn,
  signal: AbortSignal,
  modelDefaults?: ModelDefaults,
): Promise<string> {
  const { graph } = editor.session.state.getState()
  const { message, hasSelected, looked } = turn
  const { references = {} } = message
  const { selectedNodeIds = [], chatModelId } = references
  const last = lastResults(graph, references, hasSelected)
  const workflow = modelDefaults && {
    selectedNodeIds,
    resultNodeIds: last.nodeIds,
    selectedSince: last.isPast && last.nodeIds.length > 0,
    textNodeIds: topicTexts(graph),
    modelDefaults,
  }
  const earlier = currentTopic(conversationOf(graph)).slice(0, -1)
  const messages = [...earlier.map(withPlanState), { ...message, content: wordsOf(graph, turn) }]
  const wanted = chatModelId ?? graph.assistant?.modelId
  const modelId = serviceModelId(editor.catalog.state.getState(), 'chat', wanted)
  const asked = {
    messages,
    imageAssetIds: looked
      ? picturesWithThoseOf(graph, references, looked)
      : picturesOf(graph, references),
    areImagesBeside: !hasChosenPictures(graph, references),
    modelId,
    workflow,
  }
  return askAssistant(editor.request, canvasId, asked, signal)
}

function plainEdit({ editor }: Assistant, { message }: Turn): WorkflowReply {
  const { models } = editor.catalog.state.getState()
  const modelId = message.references?.markedEdit?.modelId ?? ''
  return markedEditPlan(newId(), message.content, modelId, models)
}

/**
 * What the user has wished for. An answer to a question belongs to the wish that it was asked for, and only the options in it
 * are his own words.
 */
function wishOf(graph: Dataflow, { content, selectedAnswers }: AssistantMessage): string {
  if (!selectedAnswers) return content
  const isWish = (message: AssistantMessage) => message.role === 'user' && !message.selectedAnswers
  const wish = conversationOf(graph).findLast(isWish)?.content
  return [wish, ...Object.values(selectedAnswers).flat()].join('。')
}

/** Makes what the user has chosen hold over what the model answered, and both fit what there is. */
function adjust(
  assistant: Assistant,
  { message, hasSelected }: Turn,
  reply: WorkflowReply,
  modelDefaults: ModelDefaults,
): WorkflowReply {
  const graph = graphNow(assistant)
  const { models } = assistant.editor.catalog.state.getState()
  const { references = {} } = message
  const { imageModelId, videoModelId } = references
  const meant = { ...references, hasSelected }
  const adjusted = adjustEdit(reply, graph, meant, wishOf(graph, message), models)
  const drawn = imageModelId ? forceModel(adjusted, graph, 'image', imageModelId, models) : adjusted
  const filmed = videoModelId ? forceModel(drawn, graph, 'video', videoModelId, models) : drawn
  const chosenIds = [imageModelId, videoModelId, references.markedEdit?.modelId]
  return fitReply(filmed, graph, { models, modelDefaults }, chosenIds)
}

/** What stands when the model is asked. */
interface Asked {
  before: Dataflow
  modelDefaults: ModelDefaults
}

/** Stores what was answered, and carries it out unless the user has to agree first. */
async function receive(
  assistant: Assistant,
  turn: Turn,
  answered: WorkflowReply,
  { before, modelDefaults }: Asked,
  task: Task,
): Promise<void> {
  const { references = {}, content } = turn.message
  const { questions } = answered
  const graph = graphNow(assistant)
  if (questions.length > 0 || isTalk(answered)) {
    // The answer has words of its own, and what the wish has forbidden still needs a yes.
    const review = references.review || forbidsChange(content)
    const { hasSelected } = turn
    const meant = { ...references, newTopic: undefined, review, hasSelected }
    const asked = { questions, references: meant }
    await say(assistant, answer(answered.reply, questions.length > 0 ? asked : {}))
    return
  }

  const checkUnchanged = (planned: WorkflowReply) => {
    const nodeIds = plannedNodes(graph, planned, references.markedEdit?.nodeId)
    if (graphKey(graph, nodeIds) === graphKey(before, nodeIds)) return nodeIds
    throw new Error('思考期间节点内容或连线有变化，请重新发送要求')
  }
  checkUnchanged(answered)
  const { reply, tried } = tryOut(assistant, turn, answered, modelDefaults, task)
  // By now it works with a picture, too, that the model has forgotten to link.
  const nodeIds = checkUnchanged(reply)
  const { models } = assistant.editor.catalog.state.getState()
  const steps = planSteps(reply, tried, { models, modelDefaults })
  const plan = steps.length > 0 ? { title: planTitle(reply), steps } : undefined
  const message = answer(reply.reply, { plan })
  await say(assistant, message)
  task.retry = undefined
  if (!plan) return
  const approval: Approval = {
    messageId: message.id,
    turn,
    reply,
    modelDefaults,
    quote: quoteCost(tried, { models, modelDefaults }),
    nodeIds,
    key: graphKey(graphNow(assistant), nodeIds),
  }
  const isUnasked = references.markedEdit ? !turn.isPlainEdit : isSmallTalk(content)
  // Without the picture that it was to change, a wish may draw something else.
  const { nodes } = indexOf(graph)
  const isSelectedGone = references.selectedNodeIds?.some(id => !nodes.has(id))
  const mustAsk =
    references.review ||
    isUnasked ||
    isSelectedGone ||
    forbidsChange(content) ||
    isDestructive(reply) ||
    reply.adjusted ||
    tried.isRewired ||
    (!turn.isTrusted && reply.run.length > 0)
  if (mustAsk) assistant.state.setState({ approval })
  else await carryOut(assistant, approval, task.signal)
}

/** The plan as it will be carried out. A fault shows before the user agrees, and the model hears of it when asked again. */
function tryOut(
  assistant: Assistant,
  turn: Turn,
  answered: WorkflowReply,
  modelDefaults: ModelDefaults,
  task: Task,
): { reply: WorkflowReply; tried: AppliedWorkflow } {
  try {
    const reply = adjust(assistant, turn, answered, modelDefaults)
    const options = applyOptions(assistant, modelDefaults)
    const tried = tryWorkflow(graphNow(assistant), reply, options)
    checkRunsAhead(tried.graph, tried.run, assistant.editor.catalog.state.getState())
    return { reply, tried }
  } catch (error) {
    if (task.retry) task.retry = { ...turn, fault: messageOf(error, '计划无效') }
    throw error
  }
}

/** Carries out the plan that the user has agreed to, if the canvas is still the one for which it was made. */
export function approve(assistant: Assistant): Promise<void> {
  const { approval } = assistant.state.getState()
  if (!approval) return Promise.resolve()
  return work(assistant, '正在执行计划…', async ({ signal }) => {
    assistant.state.setState({ approval: null, explicit: null })
    const graph = graphNow(assistant)
    const isLast = conversationOf(graph).at(-1)?.id === approval.messageId
    const isUnchanged = graphKey(graph, approval.nodeIds) === approval.key
    if (!isLast || !isUnchanged) throw new Error('画布已有变化，请重新规划。')
    await carryOut(assistant, approval, signal)
  })
}
