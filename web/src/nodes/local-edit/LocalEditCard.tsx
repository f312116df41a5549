import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { useStore } from 'zustand'
import { changeNode } from '../../canvas/commands/cards'
import { openSourceEditor } from '../../canvas/commands/source-editors'
import { useBusy, useEditor } from '../../canvas/editor'
import { type LocalEditWork, localEditWork } from '../../model/flow/local-edits'
import { localEditData } from '../../model/nodes/local-edit'
import { withData } from '../../model/nodes/node-data'
import type { DataflowNode } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { Button, IconButton } from '../../ui/Button'
import { classes } from '../../ui/classes'
import { ErrorLine } from '../../ui/Field'
import { OneOf } from '../../ui/OneOf'
import type { CardProps } from '../card'
import { Picture, useIsNear } from '../Picture'
import { usePictureSize } from '../picture/picture-size'
import './local-edit.css'

const useWork = (node: DataflowNode): LocalEditWork =>
  useGraph(useEditor().session, graph => localEditWork(graph, node))

/** The region of a picture that is worked on, and the picture with the edited region in its place. */
export function LocalEditCard({ node, isEditable }: CardProps) {
  const editor = useEditor()
  const work = useWork(node)
  const { sourceId, crop, featherPercent, editedIds, variantIndex, compositeId, stitch } = work
  const failure = useStore(editor.stitches.failures, failures => failures.get(node.id))
  const isBusy = useBusy(node) === 'waiting'
  const [isRegionShown, showRegion] = useState(false)
  const isComposite = compositeId !== undefined && !isRegionShown
  const mayOpen = isEditable && sourceId !== undefined

  const open = () => openSourceEditor(editor, node.id, 'region')
  const step = (by: number) => {
    const index = (variantIndex + by + editedIds.length) % editedIds.length
    const chosen = localEditData({ variantIndex: index })
    changeNode(editor, node.id, item => withData(item, chosen), 'output')
  }
  return (
    <div className="local-edit">
      <Shown
        node={node}
        work={work}
        isComposite={isComposite}
        title={sourceId ? '双击框选局部区域' : '请先连接一张原图'}
        onOpen={isEditable ? open : undefined}
      />
      {(compositeId || editedIds.length > 1) && (
        <div>
          {compositeId && (
            <OneOf
              label="预览"
              options={[
                { id: 'region', label: '选区' },
                { id: 'composite', label: '拼贴结果' },
              ]}
              value={isComposite ? 'composite' : 'region'}
              onChange={id => showRegion(id === 'region')}
            />
          )}
          {editedIds.length > 1 && (
            <span className="variants num" role="group" aria-label="局部结果">
              <IconButton
                icon={ChevronLeft}
                label="上一张局部结果"
                disabled={!isEditable}
                onClick={() => step(-1)}
              />
              {variantIndex + 1}/{editedIds.length}
              <IconButton
                icon={ChevronRight}
                label="下一张局部结果"
                disabled={!isEditable}
                onClick={() => step(1)}
              />
            </span>
          )}
        </div>
      )}
      {stitch && failure && !isBusy && (
        <div>
          <ErrorLine>{failure.message}</ErrorLine>
          {isEditable && <Button onClick={() => editor.stitches.retry(node.id)}>重新拼贴</Button>}
        </div>
      )}
      <div>
        <span className="muted num">
          {crop
            ? `${crop.width} × ${crop.height} · 羽化 ${featherPercent}%`
            : sourceId
              ? '尚未框选区域'
              : '连接原图后可框选局部区域'}
        </span>
        {mayOpen && (
          <Button kind="outline" onClick={open}>
            {crop ? '调整选区' : '框选区域'}
          </Button>
        )}
      </div>
    </div>
  )
}

interface ShownProps {
  node: DataflowNode
  work: LocalEditWork
  isComposite: boolean
  title: string
  onOpen?: () => void
}

/** The picture with the edited region, or the source with all else in the shade. */
function Shown({ node, work, isComposite, title, onOpen }: ShownProps) {
  const { sourceId, crop, compositeId } = work
  const assetId = isComposite ? compositeId : sourceId
  const box = { x: node.x, y: node.y, width: node.width, height: node.width }
  const size = usePictureSize(node, sourceId, false, useIsNear(box))
  const { width, height } = size ?? { width: 16, height: 9 }
  return (
    <div
      className={classes('local-edit-face', !assetId && 'is-empty')}
      // High pictures leave room for the words below.
      style={{ aspectRatio: Math.max(1, width / height) }}
      title={title}
      tabIndex={onOpen ? 0 : undefined}
      onDoubleClick={event => {
        event.stopPropagation()
        onOpen?.()
      }}
      onKeyDown={event => {
        if (event.key === 'Enter' && event.target === event.currentTarget) onOpen?.()
      }}
    >
      {assetId ? (
        <Picture
          assetId={assetId}
          box={box}
          source={size}
          alt={isComposite ? '拼贴结果' : '原图'}
        />
      ) : (
        '请先连接原图'
      )}
      {crop && size && !isComposite && (
        <svg viewBox={`0 0 ${width} ${height}`} aria-hidden="true">
          <path
            fillRule="evenodd"
            d={`M0 0H${width}V${height}H0ZM${crop.x} ${crop.y}v${crop.height}h${crop.width}v${-crop.height}Z`}
          />
          <rect {...crop} />
        </svg>
      )}
    </div>
  )
}

/** How far the paste is; it stands in the card's heading. */
export function LocalEditStatus({ node }: { node: DataflowNode }) {
  const { crop, editedIds, compositeId, stitch } = useWork(node)
  if (useBusy(node) === 'waiting') return '拼贴中…'
  if (!crop) return '待框选'
  if (editedIds.length === 0) return '等待局部结果'
  return compositeId && !stitch ? '已拼贴到原位' : '待拼贴'
}
