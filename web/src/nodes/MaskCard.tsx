import { openSourceEditor } from '../canvas/commands/source-editors'
import { useEditor } from '../canvas/editor'
import { inputAssets, portValue } from '../model/flow/values'
import type { DataflowNode, Id } from '../model/types'
import { useGraph } from '../store/use-session'
import type { CardProps } from './card'
import './sheet.css'

const useSource = (node: DataflowNode): Id | undefined =>
  useGraph(useEditor().session, graph => inputAssets(graph, node.id, 'source')[0])

/** The picture whose selections a mask node holds, under a film where its mask selects. */
export function MaskCard({ node, isEditable }: CardProps) {
  const editor = useEditor()
  const source = useSource(node)
  const mask = useGraph(editor.session, graph => portValue(graph, node.id, 'mask').assetIds[0])
  const address = (assetId: Id) => editor.assetUrl(assetId, { width: 512 })
  const open = () => {
    if (isEditable) openSourceEditor(editor, node.id, 'mask')
  }
  return (
    <div
      className="mask-source"
      tabIndex={isEditable ? 0 : undefined}
      title={source ? '双击编辑蒙版' : '请先连接一张原图'}
      onDoubleClick={event => {
        event.stopPropagation()
        open()
      }}
      onKeyDown={event => {
        if (event.key === 'Enter' && event.target === event.currentTarget) open()
      }}
    >
      {!source && <p className="muted">请先连接一张原图</p>}
      {source && <img src={address(source)} alt="原图" loading="lazy" decoding="async" />}
      {source && mask && <i style={{ maskImage: `url("${address(mask)}")` }} />}
    </div>
  )
}

/** How much is selected; it stands in the card's heading. */
export function MaskStatus({ node }: { node: DataflowNode }) {
  const source = useSource(node)
  const count = useGraph(
    useEditor().session,
    graph => portValue(graph, node.id, 'selections').assetIds.length,
  )
  return source ? `${count} 个选区` : '等待原图'
}
