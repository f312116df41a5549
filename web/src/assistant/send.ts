import { changeMessage, conversationOf } from '../model/assistant/conversation'
import { graphKey } from '../model/assistant/graph-key'
import { guessMode } from '../model/assistant/intent'
import { marksText, needsAnswer } from '../model/assistant/marked-edit'
import { CanvasLimits } from '../model/limits'
import { newId } from '../model/new-id'
import { characterCount } from '../model/text'
import type { AssistantMessage, AssistantReferences } from '../model/types'
import { selectLeft } from './composer/use-unsent'
import { type Marked, markedPicture, markedSize, marksNow } from './marking'
import { chosenEdit } from './models'
import { picturesOf, referencesFor } from './references'
import type { Assistant, Turn } from './state'
import { takeTurn } from './turn'

/** What a plan is asked for with. */
const planWords = 120

/** How long the draft may become beside the marks on a picture. */
export function draftRoom({ editor, state }: Assistant): number {
  const marked = markedPicture(editor)
  const marks = marked
    ? characterCount(marksText(marksNow(editor, marked), 1, markedSize(editor, marked)))
    : 0
  const plan = state.getState().mode === 'plan' ? planWords : 0
  return Math.max(0, CanvasLimits.textLength - marks - plan)
}

/** Whether there is something to send. */
export function canSend({ editor, state }: Assistant): boolean {
  const { draft, progress, approval } = state.getState()
  const { isImporting } = editor.state.getState()
  if (progress || isImporting || !editor.isEditable()) return false
  if (draft.trim()) return true
  const marked = markedPicture(editor)
  if (!marked || !marksNow(editor, marked).some(({ edit }) => edit?.trim())) return false
  // The plan for these marks is waiting already.
  const { graph } = editor.session.state.getState()
  return !approval || approval.key !== graphKey(graph, approval.nodeIds)
}

/** What the user has chosen for this message, as the conversation keeps it. */
function chooseModels(
  { editor, state }: Assistant,
  marked: Marked | undefined,
  isDiscussion: boolean,
): AssistantReferences {
  const catalog = editor.catalog.state.getState()
  const { media, chosenModels, editModel } = state.getState()
  const chatModelId = chosenModels.chat
  if (chatModelId && !catalog.assistantModels.chat?.modelIds.includes(chatModelId)) {
    throw new Error('指定的对话模型不可用，请重新选择。')
  }
  if (isDiscussion) return { chatModelId, discussion: true }
  if (marked) {
    const { model, resolution } = chosenEdit(catalog, editModel)
    const markedEdit = { nodeId: marked.nodeId, modelId: model?.id ?? '', resolution }
    return { chatModelId, markedEdit }
  }
  const modelId = chosenModels[media]
  const made = media === 'image' ? { imageModelId: modelId } : { videoModelId: modelId }
  return { chatModelId, generationKind: media, ...made }
}

/** The message as it would be sent now, with everything that goes along. */
function compose(assistant: Assistant): Turn {
  const { editor, state } = assistant
  const { draft, mode, isNewTopic, approval, explicit, hasSelected } = state.getState()
  const text = draft.trim()
  const marked = markedPicture(editor)
  const marks = marked ? marksNow(editor, marked) : []
  const texts = [text, ...marks.map(({ edit = '' }) => edit.trim())].filter(Boolean)
  const turnMode = mode === 'auto' ? guessMode(texts.join('\n')) : mode
  const isDiscussion = turnMode === 'discuss'
  const isPlainEdit = marked !== undefined && !isDiscussion && !needsAnswer(texts)

  const references = {
    ...referencesFor(assistant, text).references,
    ...chooseModels(assistant, marked, isDiscussion),
    review: turnMode === 'plan',
  }
  if (isPlainEdit && !references.markedEdit?.modelId) {
    throw new Error('请先在“模型与服务”中启用支持改图的模型')
  }
  let content = text
  if (marked) {
    const { assetId } = marked
    const { assetIds } = references
    if (!assetIds.includes(assetId)) throw new Error('请重新选择标记原图')
    // Models take proportions and composition from the first picture. With a plan of the model the order must
    // stay: the server tells it by the same walk over the canvas which picture is which.
    if (isPlainEdit) references.assetIds = [assetId, ...assetIds.filter(id => id !== assetId)]
    const place = references.assetIds.indexOf(assetId) + 1
    content = `${text}${marksText(marks, place, markedSize(editor, marked))}`.trim()
  }
  if (characterCount(content) > CanvasLimits.textLength) {
    throw new Error(`一条消息最多 ${CanvasLimits.textLength} 字，请缩短后再发送`)
  }
  const messages = conversationOf(editor.session.state.getState().graph)
  if (isNewTopic && messages.length > 0) references.newTopic = true
  return {
    message: { id: newId(), role: 'user', content, references },
    isTrusted: mode === 'run',
    isPlainEdit,
    hasSelected: hasSelected || explicit !== null,
    waiting: isNewTopic ? undefined : approval?.reply,
  }
}

/** Sends what is written and chosen. */
export async function send(assistant: Assistant): Promise<void> {
  if (!canSend(assistant)) return
  selectLeft(assistant)
  const { state } = assistant
  let turn: Turn
  try {
    turn = compose(assistant)
  } catch (error) {
    state.setState({ failure: { text: (error as Error).message } })
    return
  }
  const { draft } = state.getState()
  const onStored = () =>
    state.setState(now => ({
      draft: now.draft === draft ? '' : now.draft,
      chosenModels: {},
      added: [],
      explicit: null,
      isNewTopic: false,
      approval: null,
    }))
  await takeTurn(assistant, turn, { onStored })
}

/** The user may have turned over a card since he wished, and goes on from what is made of the picture on top by now. */
function withShownPictures({ editor }: Assistant, message: AssistantMessage): AssistantMessage {
  const { references = {} } = message
  const { graph } = editor.session.state.getState()
  return { ...message, references: { ...references, assetIds: [...picturesOf(graph, references)] } }
}

/** Takes the last turn up again. */
export async function retry(assistant: Assistant): Promise<void> {
  const turn = assistant.state.getState().failure?.retry
  if (!turn) return
  const message = withShownPictures(assistant, turn.message)
  assistant.editor.edit(graph => changeMessage(graph, message.id, () => message), { record: false })
  await takeTurn(assistant, { ...turn, message }, { isStored: true })
}

/** Answers the questions of a message; by question, the labels that were picked. */
export async function answerQuestions(
  assistant: Assistant,
  { questions = [], references = {} }: AssistantMessage,
  selectedAnswers: Record<string, string[]>,
): Promise<void> {
  const lines = questions.map(
    ({ id, prompt }) => `${prompt}：${(selectedAnswers[id] ?? []).join('、')}`,
  )
  const message = withShownPictures(assistant, {
    id: newId(),
    role: 'user',
    content: lines.join('\n'),
    references,
    selectedAnswers,
  })
  const now = assistant.state.getState()
  // Whoever clicks on the canvas before he answers still means what he has wished for. Questions of older versions don't tell.
  const { hasSelected = now.hasSelected } = references
  const turn = { message, isTrusted: now.mode === 'run', isPlainEdit: false, hasSelected }
  await takeTurn(assistant, turn)
}
