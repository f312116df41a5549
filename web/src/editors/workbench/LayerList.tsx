import { ArrowDown, ArrowUp, Download, Eye, EyeOff, GripVertical } from 'lucide-react'
import { messageOf } from '../../api/request'
import { useEditor } from '../../canvas/editor'
import { saveFile } from '../../host/save-file'
import { layerName, moveLayerTo, stepLayer, topFirst } from '../../model/edits/layers'
import type { ImageLayer } from '../../model/types'
import { readFile } from '../../runs/picture-files'
import { IconButton } from '../../ui/Button'
import { EditableName } from '../../ui/EditableName'
import { Icon } from '../../ui/Icon'
import { useSortable } from '../../ui/sortable'

interface Props {
  layers: readonly ImageLayer[]
  onChange: (layers: ImageLayer[]) => void
  onError: (message: string) => void
}

/** The layers of a picture, the uppermost first. */
export function LayerList({ layers, onChange, onError }: Props) {
  const { assetUrl, request } = useEditor()
  const rows = topFirst(layers)
  const movable = rows.filter(({ isBackground }) => !isBackground).map(({ id }) => id)
  const sortable = useSortable({
    ids: movable,
    onMove: (id, targetId) => onChange(moveLayerTo(layers, id, targetId)),
  })
  const set = (layer: ImageLayer, changes: Partial<ImageLayer>) =>
    onChange(layers.map(item => (item === layer ? { ...item, ...changes } : item)))
  const save = async ({ assetId, name }: ImageLayer) => {
    try {
      const file = await readFile(request, assetUrl(assetId), '图层下载失败')
      await saveFile(file, `${name}.png`)
    } catch (error) {
      onError(messageOf(error, '图层下载失败'))
    }
  }

  return (
    <section className="room-list layer-list" aria-label="图层">
      <header>
        图层<span className="num">{layers.length} 个</span>
      </header>
      <ul>
        {rows.map(layer => {
          const { id, assetId, name, visible, isBackground } = layer
          const at = movable.indexOf(id)
          return (
            <li key={id} data-hidden={visible ? undefined : ''} {...sortable.row(id)}>
              {isBackground ? (
                <span className="grip" />
              ) : (
                <button type="button" aria-label={`移动图层 ${name}`} {...sortable.handle(id)}>
                  <Icon of={GripVertical} />
                </button>
              )}
              <img src={assetUrl(assetId, { width: 128 })} alt="" draggable={false} />
              <EditableName
                className="clip"
                title={`重命名图层 ${name}`}
                label={`重命名图层 ${name}`}
                name={name}
                maxLength={120}
                standard={layerName('', layer)}
                onRename={typed => {
                  set(layer, { name: layerName(typed, layer) })
                  return null
                }}
              >
                {name}
              </EditableName>
              <span className="layer-tools">
                {!isBackground && (
                  <>
                    <IconButton
                      icon={ArrowUp}
                      label={`上移图层 ${name}`}
                      disabled={at === 0}
                      onClick={() => onChange(stepLayer(layers, id, 'up'))}
                    />
                    <IconButton
                      icon={ArrowDown}
                      label={`下移图层 ${name}`}
                      disabled={at === movable.length - 1}
                      onClick={() => onChange(stepLayer(layers, id, 'down'))}
                    />
                  </>
                )}
                <IconButton
                  icon={Download}
                  label={`导出图层 ${name}`}
                  onClick={() => save(layer)}
                />
              </span>
              <IconButton
                icon={visible ? Eye : EyeOff}
                label={`${visible ? '隐藏' : '显示'}图层 ${name}`}
                onClick={() => set(layer, { visible: !visible })}
              />
            </li>
          )
        })}
      </ul>
    </section>
  )
}
