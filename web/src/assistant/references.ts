import { showPicture } from '../canvas/commands/cards'
import { lastResults } from '../model/assistant/conversation'
import { mentionsSelection, wantsComparison } from '../model/assistant/intent'
import {
  type ChosenReferences,
  chooseReferences,
  imageOutputs,
  maxReferenceImages,
  referenceImages,
} from '../model/assistant/references'
import { indexOf } from '../model/flow/graph-index'
import { effectiveSelection } from '../model/flow/selection'
import { activeIndexIn, shownAssets, unique } from '../model/flow/values'
import type { AssistantReferences, Dataflow, Id } from '../model/types'
import { type Marked, markedPicture } from './marking'
import type { Assistant, AssistantState } from './state'

interface Chosen extends Pick<AssistantState, 'added' | 'explicit'> {
  selection: ReadonlySet<Id>
  marked?: Marked
}

/**
 * The nodes that go with the next message, and those that are only named. Pictures cost money with every call, so those
 * of selected nodes go along only when the words speak of them, or while places are marked on pictures.
 */
export function referencedNodes(
  graph: Dataflow,
  { added, explicit, selection, marked }: Chosen,
  text: string,
): { ids: Id[]; namedIds: Id[] } {
  const { nodes } = indexOf(graph)
  const areMeant = marked !== undefined || mentionsSelection(text)
  const selected = explicit ?? [...effectiveSelection(graph, selection)]
  const isWhole = (id: Id) => {
    const node = nodes.get(id)
    return explicit !== null || areMeant || (node && imageOutputs(node).length === 0)
  }
  const whole = [...selected.filter(isWhole), ...(marked ? [marked.nodeId] : []), ...added]
  const ids = unique(whole).filter(id => nodes.has(id))
  return { ids, namedIds: selected.filter(id => nodes.has(id) && !ids.includes(id)) }
}

/** What goes with a text when it is sent now. */
export function referencesFor(
  assistant: Assistant,
  text: string,
  { review = false } = {},
): ChosenReferences {
  const { editor, state } = assistant
  const { graph } = editor.session.state.getState()
  const { selection } = editor.state.getState()
  const { explicit, added, isNewTopic, hasSelected } = state.getState()
  const marked = markedPicture(editor)
  const { ids, namedIds } = referencedNodes(graph, { explicit, added, selection, marked }, text)
  const isExplicit = explicit !== null || marked !== undefined
  const last = lastResults(graph, ids, hasSelected, added)
  const goesOn = wantsComparison(text) || (mentionsSelection(text) && !last.isPast)
  const results = goesOn && !isExplicit && !isNewTopic ? last.nodeIds : []
  const chosen = chooseReferences(graph, ids, text, { review, isExplicit, results })
  if (namedIds.length > 0) chosen.references.namedNodeIds = namedIds
  if (added.length > 0) chosen.references.addedNodeIds = [...added]
  return chosen
}

/** Adds nodes to the next message; false when that would be too many pictures. */
export function addReferences(assistant: Assistant, ids: readonly Id[]): boolean {
  const { editor, state } = assistant
  const { graph } = editor.session.state.getState()
  const { references } = referencesFor(assistant, '')
  const wanted = unique([...(references.selectedNodeIds ?? []), ...ids])
  const isTooMany =
    referenceImages(graph, { selectedNodeIds: wanted, activeOnly: true }, maxReferenceImages + 1)
      .length > maxReferenceImages
  if (isTooMany) {
    editor.notify(tooManyPictures(assistant))
    return false
  }
  state.setState(({ added }) => ({ added: unique([...added, ...ids]) }))
  return true
}

export const tooManyPictures = ({ editor }: Assistant): string =>
  markedPicture(editor) ? '标记原图最多可搭配 7 张参考图' : '一次最多引用 8 张图片'

/** Takes a node out of the next message, also when it was there because it is selected. */
export function removeReference(assistant: Assistant, nodeId: Id): void {
  const { images, references } = referencesFor(assistant, assistant.state.getState().draft)
  const { selectedNodeIds = [], otherNodeIds = [] } = references
  // There may have been no room for all of them.
  const others = otherNodeIds.filter(id => images.some(image => image.nodeId === id))
  const explicit = [...selectedNodeIds, ...others].filter(id => id !== nodeId)
  assistant.state.setState({ explicit, added: [] })
}

/** Talks about one picture of a card, and about nothing else when `isOnly`. */
export function referToPicture(
  assistant: Assistant,
  nodeId: Id,
  assetId: Id,
  { isOnly = false } = {},
): void {
  const { editor, state } = assistant
  showOnTop(assistant, nodeId, assetId)
  if (isOnly) state.setState({ explicit: [], added: [] })
  if (addReferences(assistant, [nodeId])) editor.select([nodeId])
}

/** Makes a picture the current one of its card. */
export function showOnTop({ editor }: Assistant, nodeId: Id, assetId: Id): void {
  const { graph } = editor.session.state.getState()
  const node = indexOf(graph).nodes.get(nodeId)
  const shown = node ? shownAssets(graph, node) : []
  const at = shown.indexOf(assetId)
  if (node && at >= 0 && at !== activeIndexIn(node, shown)) showPicture(editor, nodeId, at)
}

/** Refuses to go on with a message whose references are no longer what the user saw. Other pictures may have arrived since. */
export function checkReferences(graph: Dataflow, references: AssistantReferences): void {
  const all = referenceImages(graph, references, Number.POSITIVE_INFINITY)
  const present = new Set(all.map(({ assetId }) => assetId))
  if (!(references.assetIds ?? []).every(id => present.has(id))) {
    throw new Error('引用图片已变化，请重新选择图片并发送。')
  }
  const { nodes } = indexOf(graph)
  const { selectedNodeIds = [] } = references
  if (!selectedNodeIds.every(id => nodes.has(id))) {
    throw new Error('引用已变化，请重新发送要求。')
  }
}
