import { showPicture } from '../canvas/commands/cards'
import { type ChosenReferences, chooseReferences } from '../model/assistant/meant-cards'
import { maxReferenceImages, nodeImages, referenceImages } from '../model/assistant/references'
import { indexOf } from '../model/flow/graph-index'
import { effectiveSelection } from '../model/flow/selection'
import { activeIndexIn, shownAssets, unique } from '../model/flow/values'
import type { AssistantReferences, Dataflow, Id } from '../model/types'
import { markedPicture } from './marking'
import type { Assistant } from './state'

/** What goes with a text when it is sent now. */
export function referencesFor({ editor, state }: Assistant, text: string): ChosenReferences {
  const { graph } = editor.session.state.getState()
  const { leftSelected } = state.getState()
  const selection =
    leftSelected.length > 0 ? new Set(leftSelected) : editor.state.getState().selection
  const markedId = markedPicture(editor)?.nodeId
  return chooseReferences(graph, text.trim(), { ...state.getState(), selection, markedId })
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
  const { editor, state } = assistant
  const { draft, explicit, added, hasSelected } = state.getState()
  const { graph } = editor.session.state.getState()
  // A selected group stands for its cards.
  const selection = effectiveSelection(graph, editor.state.getState().selection)
  const stillAdded = added.filter(id => id !== nodeId)
  const isUnwritten = draft.trim() === '' && explicit === null
  if (isUnwritten && selection.has(nodeId)) {
    // Selected pictures are not shown yet, as nothing is written. They stay, and nothing else was selected by this.
    editor.select([...selection].filter(id => id !== nodeId))
    state.setState({ added: stillAdded, hasSelected })
    return
  }
  const { images, references } = referencesFor(assistant, draft)
  const shown = [...(references.selectedNodeIds ?? []), ...images.map(image => image.nodeId)]
  const left = unique(shown).filter(id => id !== nodeId && !added.includes(id))
  state.setState({ explicit: isUnwritten ? null : left, picked: [], added: stillAdded })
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
  if (isOnly) state.setState({ explicit: [], picked: [], added: [] })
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

/**
 * Whether a model has to see the pictures of a message as they were then: the user has marked one or put one there himself,
 * or speaks of those of the whole canvas.
 */
export function hasChosenPictures(graph: Dataflow, references: AssistantReferences): boolean {
  const { includeCanvasImages = false, markedEdit, addedNodeIds = [] } = references
  const { nodes } = indexOf(graph)
  const hasPicture = (id: Id) => {
    const node = nodes.get(id)
    return node !== undefined && nodeImages(graph, node, true).length > 0
  }
  return includeCanvasImages || markedEdit !== undefined || addedNodeIds.some(hasPicture)
}

/** The pictures that go with a message, also when it is sent again: cards that are merely selected may show newer ones by then. */
export const picturesOf = (graph: Dataflow, references: AssistantReferences): readonly Id[] =>
  hasChosenPictures(graph, references)
    ? (references.assetIds ?? [])
    : referenceImages(graph, references).map(({ assetId }) => assetId)

/**
 * What a model gets to see that has named cards: the pictures that the user means, those of the cards, and others that it has
 * seen, as far as there is room.
 */
export function picturesWithThoseOf(
  graph: Dataflow,
  references: AssistantReferences,
  nodeIds: readonly Id[],
): Id[] {
  const own = { ...references, includeCanvasImages: false }
  const meant = referenceImages(graph, own, maxReferenceImages, references.markedEdit?.nodeId)
  const wanted = referenceImages(graph, { selectedNodeIds: [...nodeIds] })
  const first = [...meant, ...wanted].map(({ assetId }) => assetId)
  return unique([...first, ...picturesOf(graph, references)]).slice(0, maxReferenceImages)
}

/** Refuses to go on with a message whose references are no longer what the user saw. Other pictures may have arrived since. */
export function checkReferences(graph: Dataflow, references: AssistantReferences): void {
  const all = referenceImages(graph, references, Number.POSITIVE_INFINITY)
  const present = new Set(all.map(({ assetId }) => assetId))
  if (!picturesOf(graph, references).every(id => present.has(id))) {
    throw new Error('引用图片已变化，请重新选择图片并发送。')
  }
  // Who has deleted a card that was merely selected does without it.
  const { nodes } = indexOf(graph)
  const { addedNodeIds = [] } = references
  if (!addedNodeIds.every(id => nodes.has(id))) {
    throw new Error('引用已变化，请重新发送要求。')
  }
}
