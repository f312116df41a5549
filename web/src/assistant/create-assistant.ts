import { createStore } from 'zustand/vanilla'
import type { Editor } from '../canvas/editor'
import { effectiveSelection } from '../model/flow/selection'
import { unique } from '../model/flow/values'
import { startMarking } from './marking'
import { referToPicture } from './references'
import type { Assistant, AssistantState } from './state'

export function createAssistant(editor: Editor): Assistant {
  const state = createStore<AssistantState>(() => ({
    isOpen: false,
    draft: '',
    mode: 'auto',
    media: 'image',
    chosenModels: {},
    editModel: {},
    added: [],
    explicit: null,
    isNewTopic: false,
    approval: null,
    progress: '',
    nodeId: null,
    failure: null,
    hasSelected: false,
    skippedId: null,
    heardId: null,
  }))
  const assistant = { editor, state }
  editor.state.subscribe(({ selection: now }, { selection: before }) => {
    const isSame = now.size === before.size && [...now].every(id => before.has(id))
    if (isSame) return
    const { explicit } = state.getState()
    state.setState({ hasSelected: true })
    if (!explicit) return
    // Who takes a picture out and then selects another one means that.
    const { graph } = editor.session.state.getState()
    const known = effectiveSelection(graph, before)
    const picked = [...effectiveSelection(graph, now)].filter(id => !known.has(id))
    state.setState({ explicit: unique([...explicit, ...picked]) })
  })
  editor.assistant = {
    mark: (nodeId, assetId, markId) => startMarking(editor, nodeId, assetId, markId),
    discuss: (nodeId, assetId) => referToPicture(assistant, nodeId, assetId),
  }
  return assistant
}
