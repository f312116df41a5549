import { inputAssets } from '../../model/flow/values'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'

/** Opens an editor for a node that works on the picture wired into it: its selections, or its region. */
export function openSourceEditor(editor: Editor, nodeId: Id, what: 'mask' | 'region'): void {
  const { graph } = editor.session.state.getState()
  const [sourceId] = inputAssets(graph, nodeId, 'source')
  if (sourceId) editor.open({ what, id: nodeId, sourceId })
  else editor.notify('请先连接一张原图')
}
