import { indexOf } from '../flow/graph-index'
import { effectiveSelection } from '../flow/selection'
import { shownAssets, unique } from '../flow/values'
import { defaultTitle, isImageKind } from '../nodes/kinds'
import type { AssistantReferences, Dataflow, DataflowNode, Id, NodeKind } from '../types'
import { conversationOf, currentTopic, questionBefore } from './conversation'
import { mentionsImages, wantsComparison } from './intent'
import {
  imageOutputs,
  maxReferenceImages,
  nodeImages,
  type ReferenceImage,
  referenceImages,
  textKinds,
} from './references'

/**
 * Which cards a wish means. `chooseReferences` decides it while the wish is written; the message keeps the answer, and
 * everything else reads it there. Only what was made last the model is told as of the moment when it is asked: a message may be
 * sent again when more has arrived.
 */

/** Whether a text holds a name: “镜头 12” does not name “镜头 1”. */
const holdsName = (text: string, name: string): boolean =>
  text.split(name).some((rest, at) => at > 0 && !/^[0-9a-z]/i.test(rest))

/**
 * The cards that words name, of those that bring something along. Of several that begin with the same name the newest is
 * meant: “第三格” speaks of “第三格 · 夜晚” once there is one.
 */
function findNamed(
  { nodes }: Dataflow,
  text: string,
  isWanted: (node: DataflowNode) => boolean,
): Id[] {
  const named = nodes.filter(
    ({ kind, title = '' }) =>
      title.length > 1 && title !== defaultTitle(kind) && holdsName(text, title),
  )
  const isAlike = ({ title = '' }: DataflowNode, name: string) =>
    title.startsWith(name) && holdsName(title, name)
  const newest = named.flatMap(
    ({ title = '' }) => nodes.findLast(node => isAlike(node, title) && isWanted(node)) ?? [],
  )
  return unique(newest.map(({ id }) => id))
}

export const namedTexts = (graph: Dataflow, text: string): Id[] =>
  findNamed(graph, text, ({ kind }) => textKinds.has(kind))

/** What a maker has made lies on a card of the same name. */
export const namedPictures = (graph: Dataflow, text: string): Id[] =>
  findNamed(
    graph,
    text,
    node => !isImageKind(node.kind) && nodeImages(graph, node, true).length > 0,
  )

/** The cards of text that the wishes of the topic had selected, have named or made; the newest first. */
export function topicTexts(graph: Dataflow): Id[] {
  const { nodes } = indexOf(graph)
  const ids = currentTopic(conversationOf(graph)).flatMap(
    ({ role, content, references, nodeIds = [] }) =>
      role === 'user'
        ? [...namedTexts(graph, content), ...(references?.selectedNodeIds ?? [])]
        : nodeIds,
  )
  return unique(ids.reverse()).filter(id => textKinds.has(nodes.get(id)?.kind as NodeKind))
}

const bringsPictures = (node: DataflowNode | undefined): node is DataflowNode =>
  node !== undefined && imageOutputs(node).length > 0

export interface LastResults {
  /** The cards with what was made last in the topic, but for those selected. */
  nodeIds: Id[]
  /** The user has selected other pictures since, so these are meant. */
  isPast: boolean
}

/**
 * What a wish like “再亮一点” goes on from: a picture stays selected while it is changed step by step. Who has selected it
 * again since, or turned it over on its card, goes back to it, as does who names it by “@”. Beside a selected picture that may
 * as well name what is to go into it.
 */
export function lastResults(
  graph: Dataflow,
  { selectedNodeIds = [], addedNodeIds = [] }: AssistantReferences,
  hasSelected = false,
): LastResults {
  const { nodes } = indexOf(graph)
  const messages = currentTopic(conversationOf(graph))
  // What was stopped may still come.
  const isThere = (id: Id) => {
    const node = nodes.get(id)
    return bringsPictures(node) && shownAssets(graph, node).length > 0
  }
  const made = messages.findLast(
    ({ nodeIds, references }) => nodeIds && references?.selectedNodeIds?.some(isThere),
  )
  const before = questionBefore(messages, made?.id ?? '')?.references
  const wasSent = (assetId: Id) => before?.assetIds?.includes(assetId) === true
  /** Whether the last wish was about this card, which has not been turned over since. Not all pictures of many go along. */
  const wasMeant = (id: Id) => {
    const node = nodes.get(id) as DataflowNode
    const isTurnedOver =
      !nodeImages(graph, node, true).some(wasSent) && nodeImages(graph, node).some(wasSent)
    return before?.selectedNodeIds?.includes(id) === true && !isTurnedOver
  }
  const results = made?.references?.selectedNodeIds ?? []
  const pictures = selectedNodeIds.filter(id => bringsPictures(nodes.get(id)))
  const selected = pictures.filter(id => !addedNodeIds.includes(id))
  return {
    nodeIds: results.filter(id => isThere(id) && !selectedNodeIds.includes(id)),
    isPast:
      selected.length > 0 ? selected.some(id => hasSelected || !wasMeant(id)) : pictures.length > 0,
  }
}

/** What the user has done for the next message, beside writing and selecting. */
export interface Pointed {
  /** Cards that go with it beside those selected: named by “@”, or added as a file. */
  added: readonly Id[]
  /** Stands in place of the selection once he has taken something out of it. */
  explicit: readonly Id[] | null
  /** What he has selected since then: it goes along as long as it is selected. */
  picked: readonly Id[]
  /** Something was selected since the last results came, even if it is the picture from before. */
  hasSelected: boolean
  isNewTopic: boolean
}

/** The cards that a wish means, as the message remembers them, and the pictures that go along. */
export interface ChosenReferences {
  images: ReferenceImage[]
  references: AssistantReferences & { assetIds: Id[] }
}

/** Decides which cards a wish means; `AssistantReferences` says what is in which list. On `markedId` places are marked. */
export function chooseReferences(
  graph: Dataflow,
  text: string,
  {
    selection,
    explicit = null,
    picked = [],
    added = [],
    markedId,
    hasSelected,
    isNewTopic,
  }: Partial<Pointed> & { selection: ReadonlySet<Id>; markedId?: Id },
): ChosenReferences {
  const { nodes } = indexOf(graph)
  const marked = markedId === undefined ? [] : [markedId]
  // Selected pictures go along with all that is said: the model tells better than a list of words whether they are meant, and
  // seeing them costs little beside a new picture in place of a change. They wait until something is written.
  const isShown = (id: Id) => text !== '' || marked.length > 0 || !bringsPictures(nodes.get(id))
  const selected = explicit
    ? [...explicit, ...picked]
    : [...effectiveSelection(graph, selection)].filter(isShown)
  const selectedNodeIds = unique([...selected, ...marked, ...added]).filter(id => nodes.has(id))
  const present = added.filter(id => nodes.has(id))
  const addedNodeIds = present.length > 0 ? present : undefined

  // Who marks places, or has taken something out, gets just what he sees: his words bring in nothing more.
  const words = explicit !== null || marked.length > 0 ? '' : text
  const compares = wantsComparison(words)
  const named = namedPictures(graph, words)
  const last = lastResults(graph, { selectedNodeIds, addedNodeIds }, hasSelected)
  const goesOn = words !== '' && !isNewTopic && (compares || !last.isPast)
  const brought = unique([...named, ...(goesOn ? last.nodeIds : [])])
  const otherNodeIds = brought.filter(id => !selectedNodeIds.includes(id))
  const includeCanvasImages =
    (selectedNodeIds.length + named.length === 0 && mentionsImages(words)) ||
    (compares && /画布|其他|另一张/.test(words))

  const references = {
    selectedNodeIds,
    ...(otherNodeIds.length > 0 && { otherNodeIds }),
    ...(addedNodeIds && { addedNodeIds }),
    includeCanvasImages,
    activeOnly: !wantsComparison(text),
  }
  const images = referenceImages(graph, references, maxReferenceImages, markedId)
  return { images, references: { ...references, assetIds: images.map(({ assetId }) => assetId) } }
}
