import { useState } from 'react'
import { useStore } from 'zustand'
import { changeNode } from '../../canvas/commands/cards'
import { useEditor } from '../../canvas/editor'
import { activeIndexIn, inputAssets, shownAssets } from '../../model/flow/values'
import { cardWidth } from '../../model/geometry/cards'
import { dataNumber } from '../../model/nodes/node-data'
import type { Id } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { Wipe } from '../../ui/Wipe'
import type { CardProps } from '../card'
import { Face } from '../Face'
import { Picture, useIsNear } from '../Picture'
import { Placeholder } from '../Placeholder'
import { AdoptButton } from './AdoptButton'
import { type Backdrop, backgroundOf, isCutOut } from './backdrop'
import { Caption } from './Caption'
import { comparedPair } from './comparison'
import { PictureActions } from './PictureActions'
import { PictureCrop } from './PictureCrop'
import { PicturePreview } from './PicturePreview'
import { Points, usePointSetting } from './Points'
import { usePictureSize } from './picture-size'
import { Stack } from './Stack'
import { usePictureStatus } from './status'
import { Waiting } from './Waiting'

/** Pictures lie on the table as prints. */
export function ImageCard(props: CardProps) {
  const { node, isEditable, isSelected, hasActions, spread } = props
  const editor = useEditor()
  const { session } = editor
  const isExpand = node.kind === 'image-expand'
  const shown = useGraph(session, graph => shownAssets(graph, node))
  const source = useGraph(session, graph => isExpand && inputAssets(graph, node.id, 'source')[0])
  const width = useStore(editor.measures.state, ({ pictures }) =>
    cardWidth(session.state.getState().graph, node, pictures),
  )
  const index = activeIndexIn(node, shown)
  const own = shown[index] as Id | undefined
  const active = own ?? (source || undefined)
  const isNear = useIsNear({ ...node, width })
  const size = usePictureSize(node, active, shown.length === 1, isNear)
  const status = usePictureStatus(node, own !== undefined)
  const setting = usePointSetting(node.id, own)
  const [backdrop, setBackdrop] = useState<Backdrop>('grid')
  const [isPreviewed, setPreviewed] = useState(false)
  /** What the user does with which picture, for as long as that one is on top. */
  const [work, setWork] = useState<{ kind: 'compare' | 'crop'; assetId?: Id }>()

  const height = size ? (width * size.height) / size.width : (width * 9) / 16
  const box = { x: node.x, y: node.y, width, height }
  const title = isExpand ? '图像展示' : node.title || '未命名素材'
  const pair = comparedPair(node, shown, own)
  const doing = own !== undefined && work?.assetId === own ? work.kind : undefined
  const isComparing = doing === 'compare' && pair !== undefined && !setting
  const direction = isEditable && !isComparing && doing !== 'crop' ? spread : undefined
  const isWaiting = !active && dataNumber(node, 'generationStartedAt') !== undefined

  const begin = (kind: 'compare' | 'crop') => setWork({ kind, assetId: own })
  const end = () => setWork(undefined)
  const toggleCompare = () => {
    if (setting?.kind === 'marks') setting.finish()
    isComparing ? end() : begin('compare')
  }
  const show = (at: number) => {
    const activeIndex = (at + shown.length) % shown.length
    changeNode(editor, node.id, item => ({ ...item, activeIndex }))
  }
  return (
    <figure className="print">
      <Face
        node={node}
        height={height}
        isSpread={direction !== undefined && shown.length > 1}
        background={isCutOut(node) ? backgroundOf(backdrop) : undefined}
        onClick={!isEditable && shown.length === 2 ? toggleCompare : undefined}
        onDoubleClick={own ? () => setPreviewed(true) : undefined}
      >
        {shown.length > 1 && !isComparing && (
          <Stack
            pictures={[...shown.slice(index), ...shown.slice(0, index)]}
            box={box}
            spread={direction}
            onPick={assetId => show(shown.indexOf(assetId))}
          />
        )}
        {isComparing ? (
          <Wipe
            first={<Picture assetId={pair[0]} box={box} alt="图像 1" />}
            second={<Picture assetId={pair[1]} box={box} alt="图像 2" />}
          />
        ) : (
          active &&
          (shown.length < 2 || !direction) && (
            <Picture assetId={active} box={box} source={size} alt={title} />
          )
        )}
        {isWaiting && <Waiting node={node} status={status} isEditable={isEditable} />}
        {!active && !isWaiting && (
          <Placeholder node={node} isEditable={isEditable && !isExpand}>
            {isExpand ? '连接原图' : '导入图像或连接图像端口'}
          </Placeholder>
        )}
        {own && size && !isComparing && !direction && (
          <Points node={node} assetId={own} picture={size} setting={setting} />
        )}
        {isExpand && own && <span className="print-tag">扩图</span>}
        {isEditable && own && <AdoptButton node={node} />}
        {status.part !== undefined && (
          <i className="arriving" style={{ width: `${status.part * 100}%` }} />
        )}
        {doing === 'crop' && own && <PictureCrop node={node} assetId={own} onClose={end} />}
      </Face>
      {doing !== 'crop' && (
        <>
          <Caption
            node={node}
            title={title}
            count={shown.length}
            assetId={active}
            size={size}
            status={status}
            onStep={isEditable ? by => show(index + by) : undefined}
          />
          {own && (
            <PictureActions
              node={node}
              assetId={own}
              box={box}
              isShown={isSelected && hasActions}
              isEditable={isEditable}
              setting={setting}
              isComparing={isComparing}
              onCompare={pair && toggleCompare}
              onCrop={() => begin('crop')}
              backdrop={isCutOut(node) ? backdrop : undefined}
              onBackdrop={setBackdrop}
            />
          )}
        </>
      )}
      {isPreviewed && own && (
        <PicturePreview
          pictures={shown}
          index={index}
          onShow={isEditable ? show : undefined}
          onClose={() => setPreviewed(false)}
        />
      )}
    </figure>
  )
}
