import { createStore } from 'zustand/vanilla'
import type { Editor } from '../canvas/editor'
import { effectiveSelection } from '../model/flow/selection'
import { startMarking } from './marking'
import { referToPicture } from './references'
import type { Assistant, AssistantState } from './state'

export function createAssistant(editor: Editor): Assistant {
  const state = createStore<AssistantState>(() => ({
    isOpen: false,
    draft: '',
    leftSelected: [],
    mode: 'auto',
    media: 'image',
    chosenModels: {},
    editModel: {},
    added: [],
    explicit: null,
    picked: [],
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
    const { explicit, picked } = state.getState()
    state.setState({ hasSelected: true, leftSelected: [] })
    if (!explicit) return
    const { graph } = editor.session.state.getState()
    const known = effectiveSelection(graph, before)
    const selected = [...effectiveSelection(graph, now)]
    state.setState({ picked: selected.filter(id => picked.includes(id) || !known.has(id)) })
  })
  editor.assistant = {
    mark: (nodeId, assetId, markId) => startMarking(editor, nodeId, assetId, markId),
    discuss: (nodeId, assetId) => referToPicture(assistant, nodeId, assetId),
  }
  return assistant
}
