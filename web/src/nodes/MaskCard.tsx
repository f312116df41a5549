import { openSourceEditor } from '../canvas/commands/source-editors'
import { useEditor } from '../canvas/editor'
import { inputAssets } from '../model/flow/values'
import { useGraph } from '../store/use-session'
import type { CardProps } from './card'
import './sheet.css'

/** The picture whose selections a mask node holds. */
export function MaskCard({ node, isEditable }: CardProps) {
  const editor = useEditor()
  const source = useGraph(editor.session, graph => inputAssets(graph, node.id, 'source')[0])
  const count = node.selections?.length ?? 0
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
      {source && (
        <img
          src={editor.assetUrl(source, { width: 512 })}
          alt="原图"
          loading="lazy"
          decoding="async"
        />
      )}
      <p className="muted num">{source ? `${count} 个选区` : '等待原图'}</p>
    </div>
  )
}
