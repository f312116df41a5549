import { canvasAssetUrl } from '../../api/assets'
import { markStale, updateNode } from '../../model/graph/edit'
import type { CardHost } from '../../nodes/card'
import type { Editor } from '../editor'

/** What the canvas offers to the contents of its cards. */
export function makeCardHost(editor: Editor): CardHost {
  const { session, request, viewport, measures } = editor
  return {
    session,
    request,
    settled: viewport.settled,
    pictures: measures.state,
    assetUrl(assetId, options) {
      const { canvasId } = session.state.getState()
      return canvasId ? canvasAssetUrl(canvasId, assetId, options) : ''
    },
    watchPicture: measures.watchPicture,
    setPictureSize: measures.setPicture,
    actions: {
      update: (nodeId, change, portId) =>
        editor.edit(graph => {
          const changed = updateNode(graph, nodeId, change)
          return changed === graph ? graph : markStale(changed, nodeId, portId)
        }),
      notify: editor.notify,
    },
  }
}
