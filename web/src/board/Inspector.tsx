import {
  ArrowDown,
  ArrowUp,
  Crop,
  Eye,
  EyeOff,
  ImagePlus,
  RotateCcw,
  Scissors,
  Trash2,
  X,
} from 'lucide-react'
import { pickFiles } from '../canvas/commands/import'
import { isOrigin, raiseItem, updateItem } from '../model/board/board'
import { type EditRegion, isUnnamed, regionColour, unknownLabel } from '../model/board/regions'
import { pictureSize } from '../model/board/selection'
import type { BoardItem } from '../model/document/board-schema'
import { centredFrame } from '../model/geometry/crop'
import type { Id } from '../model/types'
import { useSession } from '../store/use-session'
import { Button, IconButton } from '../ui/Button'
import { ErrorLine } from '../ui/Field'
import { TextField } from '../ui/TextField'
import { useDraft } from '../ui/use-draft'
import { useBoard, useBoardEditor, useBoardState, useSelectedItem } from './board-editor'
import { addReferences, extractSelection } from './commands/pictures'
import { changeRegions, nameRegions } from './commands/subjects'
import { Diagnostics } from './Diagnostics'
import { removeSelected } from './keys'

const kinds = { image: '原图', material: '素材', result: '生成结果' } as const

/** The selected picture: its place among the others, what is to change on it, and where it came from. */
export function Inspector() {
  const { request, session } = useBoardEditor()
  const canvasId = useSession(session, state => state.canvasId)
  const item = useSelectedItem()
  if (!item || !canvasId) {
    return (
      <aside className="board-inspector" aria-label="图片属性">
        <p className="muted">请先选择图片</p>
      </aside>
    )
  }
  const { id, kind, operation, prompt, modelLabel, modelId } = item
  const { width, height } = pictureSize(item)
  return (
    <aside className="board-inspector" aria-label="图片属性">
      <header>
        <h2>{operation || kinds[kind]}</h2>
        <p className="muted num">
          {width} × {height}
        </p>
      </header>
      <LayerTools item={item} />
      <Regions item={item} />
      <References item={item} />
      {prompt && (
        <section>
          <h3>修改要求</h3>
          <p className="secondary">{prompt}</p>
          <p className="muted">{modelLabel || modelId}</p>
        </section>
      )}
      {operation === '精准编辑' && (
        <Diagnostics request={request} canvasId={canvasId} requestId={id} />
      )}
    </aside>
  )
}

function LayerTools({ item }: { item: BoardItem }) {
  const board = useBoardEditor()
  const { id, visible, selection } = item
  const isKept = useBoard(now => isOrigin(now, id))
  const at = useBoard(({ items }) => items.indexOf(item))
  const count = useBoard(({ items }) => items.length)
  const isBusy = useBoardState(state => state.busy !== null)
  const size = pictureSize(item)
  return (
    <div className="board-layer-tools">
      <IconButton
        icon={ArrowUp}
        label="上移一层"
        disabled={at === count - 1}
        onClick={() => board.edit(now => raiseItem(now, id, 1))}
      />
      <IconButton
        icon={ArrowDown}
        label="下移一层"
        disabled={at === 0}
        onClick={() => board.edit(now => raiseItem(now, id, -1))}
      />
      <IconButton
        icon={visible ? Eye : EyeOff}
        label={visible ? '隐藏图片' : '显示图片'}
        onClick={() => board.edit(now => updateItem(now, id, it => ({ ...it, visible: !visible })))}
      />
      <IconButton
        icon={Crop}
        label="裁切"
        disabled={isBusy || size.width === 0}
        onClick={() => board.state.setState({ crop: centredFrame(size) })}
      />
      <IconButton
        icon={Scissors}
        label="提取元素"
        disabled={isBusy || !selection}
        onClick={() => extractSelection(board, item)}
      />
      <IconButton
        icon={Trash2}
        label="删除图片"
        title={isKept ? '其他图片由它生成，不能删除' : undefined}
        disabled={isKept}
        onClick={() => removeSelected(board)}
      />
    </div>
  )
}

function Regions({ item }: { item: BoardItem }) {
  const { editRegions = [] } = item
  if (editRegions.length === 0) return null
  return (
    <section>
      <h3>修改对象</h3>
      <ol>
        {editRegions.map((region, i) => (
          <Region key={region.id} itemId={item.id} region={region} index={i} />
        ))}
      </ol>
    </section>
  )
}

function Region({ itemId, region, index }: { itemId: Id; region: EditRegion; index: number }) {
  const board = useBoardEditor()
  const naming = useBoardState(state => state.naming.get(region.id))
  const change = (part: Partial<EditRegion>) =>
    changeRegions(board, itemId, regions =>
      regions.map(one => (one.id === region.id ? { ...one, ...part } : one)),
    )
  const isNamed = !isUnnamed(region)
  const name = useDraft(isNamed ? region.label : '', text =>
    change({ label: text.trim() || unknownLabel }),
  )
  const wish = useDraft(region.instruction, instruction => change({ instruction }))
  const number = index + 1
  const placeholder = naming === '' ? '识别中…' : naming ? '未完成，可输入名称' : '正在识别…'
  return (
    <li>
      <div>
        <span className="region-number num" style={{ background: regionColour(index) }}>
          {number}
        </span>
        <TextField
          aria-label={`区域 ${number} 名称`}
          maxLength={120}
          placeholder={placeholder}
          value={name.text}
          onChange={event => name.setText(event.target.value)}
          onBlur={name.leave}
        />
        {naming && !isNamed && (
          <IconButton
            icon={RotateCcw}
            label="重新识别"
            onClick={() => nameRegions(board, itemId, region.id)}
          />
        )}
        <IconButton
          icon={X}
          label={`移除区域 ${number}`}
          onClick={() =>
            changeRegions(board, itemId, regions => regions.filter(({ id }) => id !== region.id))
          }
        />
      </div>
      <TextField
        aria-label={`区域 ${number} 修改要求`}
        maxLength={1000}
        placeholder="希望怎么修改？"
        value={wish.text}
        onChange={event => wish.setText(event.target.value)}
        onBlur={wish.leave}
      />
      {naming && !isNamed && <ErrorLine>识别失败：{naming}</ErrorLine>}
    </li>
  )
}

function References({ item }: { item: BoardItem }) {
  const board = useBoardEditor()
  const isBusy = useBoardState(state => state.busy !== null)
  const { id, referenceImageAssetIds: references = [] } = item
  const add = async () => {
    const files = await pickFiles('image/*', true)
    if (files.length > 0) addReferences(board, item, files)
  }
  return (
    <section>
      <h3>参考图</h3>
      {references.length > 0 && (
        <ul className="board-references">
          {references.map(assetId => (
            <li key={assetId}>
              <img src={board.assetUrl(assetId)} alt="" />
              <IconButton
                icon={X}
                label="移除参考图"
                onClick={() =>
                  board.edit(now =>
                    updateItem(now, id, it => ({
                      ...it,
                      referenceImageAssetIds: references.filter(other => other !== assetId),
                    })),
                  )
                }
              />
            </li>
          ))}
        </ul>
      )}
      <Button icon={ImagePlus} disabled={isBusy} onClick={add}>
        添加参考图
      </Button>
    </section>
  )
}
