import { Film, Plus, X } from 'lucide-react'
import { changeNode } from '../../canvas/commands/cards'
import { pickAndImport } from '../../canvas/commands/import'
import { useEditor } from '../../canvas/editor'
import { inputAssets } from '../../model/flow/values'
import { maxInputImages } from '../../model/models/capabilities'
import { isImageKind } from '../../model/nodes/kinds'
import type { Dataflow, DataflowNode, Id } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { Icon } from '../../ui/Icon'
import { Row } from '../Row'
import type { PanelProps } from './panel'

interface TrayItem {
  assetId: Id
  label: string
  isVideo?: boolean
  /** Added to the node itself, not wired in. */
  isOwn?: boolean
}

const imagePorts: Readonly<Record<string, string>> = { source: '原图', reference: '参考图' }
const videoPorts: Readonly<Record<string, string>> = {
  image: '首帧',
  'last-frame': '尾帧',
  'reference-images': '参考图',
  'reference-videos': '参考视频',
}

function trayItems(graph: Dataflow, node: DataflowNode): TrayItem[] {
  const ports = Object.entries(isImageKind(node.kind) ? imagePorts : videoPorts)
  const linked = ports.flatMap(([port, label]) =>
    inputAssets(graph, node.id, port).map(assetId => ({
      assetId,
      label,
      isVideo: port === 'reference-videos',
    })),
  )
  const own = (node.referenceAssetIds ?? []).filter(
    id => !linked.some(({ assetId }) => assetId === id),
  )
  return [...linked, ...own.map(assetId => ({ assetId, label: '参考图', isOwn: true }))]
}

/** The pictures and films that go out with the next run. */
export function InputTray({ node, model, isEditable }: PanelProps) {
  const editor = useEditor()
  const { session } = editor
  const items = useGraph(session, graph => trayItems(graph, node))
  const own = node.referenceAssetIds ?? []
  const hasRoom = model !== undefined && own.length < maxInputImages(model)
  const mayAdd = isEditable && isImageKind(node.kind) && hasRoom
  const remove = (assetId: Id) =>
    changeNode(editor, node.id, item => ({
      ...item,
      referenceAssetIds: item.referenceAssetIds?.filter(id => id !== assetId),
    }))
  if (items.length === 0 && model?.pictures?.most === 0) return null
  return (
    <Row label="输入素材" isTall>
      <div className="tray">
        {items.map(item => (
          <TrayPicture
            key={`${item.label} ${item.assetId}`}
            item={item}
            onRemove={item.isOwn && isEditable ? () => remove(item.assetId) : undefined}
          />
        ))}
        {mayAdd && (
          <button
            type="button"
            className="tray-add"
            aria-label="添加参考图"
            title="添加参考图"
            onClick={() => pickAndImport(editor, { nodeId: node.id, isReference: true })}
          >
            <Icon of={Plus} />
          </button>
        )}
        {items.length === 0 && (
          <p className="tray-empty">
            未连接
            <small>
              {isImageKind(node.kind) ? '连接图片或添加参考图后' : '连接图片后'}，会显示在这里
            </small>
          </p>
        )}
      </div>
    </Row>
  )
}

function TrayPicture({ item, onRemove }: { item: TrayItem; onRemove?: () => void }) {
  const editor = useEditor()
  const { assetUrl } = editor
  const { assetId, label, isVideo } = item
  return (
    <figure>
      <span className="tray-face">
        {isVideo ? (
          <Icon of={Film} />
        ) : (
          <img
            src={assetUrl(assetId, { width: 128 })}
            alt=""
            loading="lazy"
            decoding="async"
            draggable={false}
          />
        )}
        {onRemove && (
          <button
            type="button"
            data-removes=""
            aria-label="移除参考图"
            title="移除参考图"
            onClick={onRemove}
          >
            <Icon of={X} />
          </button>
        )}
      </span>
      <figcaption>{label}</figcaption>
    </figure>
  )
}
