import { createStore } from 'zustand/vanilla'
import { canvasAssetUrl } from '../../api/assets'
import type { CardHost } from '../../nodes/card'
import { addExtracted, changeNode, openTool, saveAudio } from '../commands/cards'
import { extractImagePrompt } from '../commands/extract-prompt'
import { pickAndImport } from '../commands/import'
import type { Editor } from '../editor'

/** What the canvas offers to the contents of its cards. */
export function makeCardHost(editor: Editor): CardHost {
  const { session, request, catalog, runner, viewport, measures } = editor
  return {
    session,
    request,
    catalog,
    runner,
    settled: viewport.settled,
    pictures: measures.state,
    assetUrl(assetId, options) {
      const { canvasId } = session.state.getState()
      return canvasId ? canvasAssetUrl(canvasId, assetId, options) : ''
    },
    watchPicture: measures.watchPicture,
    setPictureSize: measures.setPicture,
    editors: {},
    setting: createStore(() => ({ points: null })),
    actions: {
      edit: editor.edit,
      update: (...changed) => changeNode(editor, ...changed),
      pickFile: nodeId => pickAndImport(editor, { nodeId }),
      pickReferences: nodeId => pickAndImport(editor, { nodeId, isReference: true }),
      addExtracted: (nodeId, portId, assetId) => addExtracted(editor, nodeId, portId, assetId),
      extractPrompt: (nodeId, assetId) => extractImagePrompt(editor, nodeId, assetId),
      openTool: (nodeId, kind) => openTool(editor, nodeId, kind),
      saveAudio: (...edited) => saveAudio(editor, ...edited),
      notify: editor.notify,
    },
  }
}
