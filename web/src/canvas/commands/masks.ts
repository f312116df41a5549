import { inputAssets } from '../../model/flow/values'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'

/** Opens the selections of a mask node on the picture that is wired into it. */
export function openMaskEditor(editor: Editor, nodeId: Id): void {
  const { graph } = editor.session.state.getState()
  const [sourceId] = inputAssets(graph, nodeId, 'source')
  if (sourceId) editor.open({ what: 'mask', id: nodeId, sourceId })
  else editor.notify('请先连接一张原图')
}
