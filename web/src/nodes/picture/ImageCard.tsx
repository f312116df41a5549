import { useState } from 'react'
import { showPicture } from '../../canvas/commands/cards'
import { expandPicture } from '../../canvas/commands/expand'
import { useBusy, useEditor, useOpen, useScene } from '../../canvas/editor'
import type { Open } from '../../canvas/open'
import { usePicture } from '../../editors/use-picture'
import { activeIndexIn, shownAssets } from '../../model/flow/values'
import { cropOf } from '../../model/graph/versions'
import { imageDisplaySize } from '../../model/nodes/kinds'
import type { Id } from '../../model/types'
import { describeProgress } from '../../runs/progress'
import { useGraph } from '../../store/use-session'
import { Wipe } from '../../ui/Wipe'
import type { CardProps } from '../card'
import { Face } from '../Face'
import { Picture, useIsNear } from '../Picture'
import { Placeholder } from '../Placeholder'
import { AdoptButton } from './AdoptButton'
import { useArrival, useLast } from './arrival'
import { type Backdrop, backgroundOf, isCutOut } from './backdrop'
import { Caption } from './Caption'
import { comparedPair, originalInFrame } from './comparison'
import { PictureActions } from './PictureActions'
import { Points } from './Points'
import { Selected } from './Selected'
import { Stack } from './Stack'
import { expansionTitle, usePictureStatus } from './status'
import { Waiting } from './Waiting'

/** Pictures lie on the table as prints. */
export function ImageCard({ node, isEditable, hasActions }: CardProps) {
  const editor = useEditor()
  const { session } = editor
  const isExpand = node.kind === 'image-expand'
  const shown = useGraph(session, graph => shownAssets(graph, node))
  const cardWidth = useScene(({ cards }) => cards.get(node.id)?.width ?? node.width)
  const index = activeIndexIn(node, shown)
  const top = shown[index] as Id | undefined
  const isCropped = useOpenFor('crop', node.id, top) !== undefined
  // To be cropped anew, a picture lies there whole.
  const whole = isCropped ? cropOf(node, top)?.sourceAssetId : undefined
  const own = whole ?? top
  const isNear = useIsNear({ ...node, width: cardWidth })
  const { size, hasSheet, onDrawn } = useArrival(node, own, shown.length === 1 && !whole, isNear)
  const shape = useLast(size)
  // The card may go by the size that its node tells; who works on the picture needs the measured one.
  usePicture(hasActions ? own : undefined)
  const status = usePictureStatus(node, own !== undefined)
  const isBusy = useBusy(node) === 'waiting'
  const [backdrop, setBackdrop] = useState<Backdrop>('grid')
  const setting = useOpenFor('points', node.id, own)
  const comparison = useOpenFor('compare', node.id, own)
  const stack = useOpen('stack', node.id)

  const width = whole && shape ? imageDisplaySize(shape.width, shape.height).width : cardWidth
  const height = shape ? (width * shape.height) / shape.width : (width * 9) / 16
  const box = { x: node.x, y: node.y, width, height }
  const title = isExpand ? expansionTitle(node) : node.title || '未命名素材'
  const pair = comparedPair(node, shown, own)
  const isCompared = comparison !== undefined && pair !== undefined
  const direction = isEditable ? stack?.direction : undefined
  const waitingStatus = own
    ? { text: describeProgress({ phase: 'completed' }).label, isRunning: false }
    : isExpand && status.isRunning
      ? { ...status, text: '正在扩图…' }
      : status

  const show = (at: number) => showPicture(editor, node.id, (at + shown.length) % shown.length)
  const toggleCompare = () => {
    if (isCompared) editor.close(node.id)
    else if (own) editor.open({ what: 'compare', id: node.id, assetId: own })
  }
  const look = () => {
    if (isExpand && isEditable) expandPicture(editor, node.id)
    else editor.open({ what: 'pictures', id: node.id })
  }
  return (
    <figure className="print" style={whole ? { width } : undefined}>
      <Face
        node={node}
        height={height}
        isSpread={direction !== undefined && shown.length > 1}
        background={isCutOut(node) ? backgroundOf(backdrop) : undefined}
        onClick={!isEditable && shown.length === 2 ? toggleCompare : undefined}
        title={own && isExpand && isEditable ? '双击继续扩图' : undefined}
        onDoubleClick={own ? look : undefined}
      >
        {shown.length > 1 && !isCompared && (
          <Stack
            pictures={[...shown.slice(index), ...shown.slice(0, index)]}
            box={box}
            spread={direction}
            onPick={assetId => show(shown.indexOf(assetId))}
          />
        )}
        {isCompared ? (
          <Wipe
            first={<Picture assetId={pair[0]} box={box} alt="图像 1" />}
            firstBox={originalInFrame(node)}
            second={<Picture assetId={pair[1]} box={box} alt="图像 2" />}
          />
        ) : (
          own &&
          (shown.length < 2 || !direction) && (
            <Picture assetId={own} box={box} source={size} alt={title} onDrawn={onDrawn} />
          )
        )}
        {hasSheet && <Waiting node={node} status={waitingStatus} isEditable={isEditable && !own} />}
        {!own && !hasSheet && (
          <Placeholder node={node} isEditable={isEditable && !isExpand}>
            {isExpand ? '连接原图' : '导入图像或连接图像端口'}
          </Placeholder>
        )}
        {own && !isCompared && !direction && !isCropped && <Selected node={node} assetId={own} />}
        {own && size && !isCompared && !direction && (
          <Points node={node} assetId={own} picture={size} setting={setting} />
        )}
        {isExpand && own && <span className="print-tag">{title}</span>}
        {isEditable && own && <AdoptButton node={node} />}
        {status.part !== undefined && (
          <i className="arriving" style={{ width: `${status.part * 100}%` }} />
        )}
      </Face>
      {!isCropped && (
        <>
          <Caption
            node={node}
            title={title}
            count={shown.length}
            assetId={own}
            size={size}
            status={status}
            onStep={isEditable ? by => show(index + by) : undefined}
          />
          {own && (
            <PictureActions
              picture={{
                node,
                assetId: own,
                pair,
                isCompared,
                setting,
                isBusy,
                backdrop: isCutOut(node) ? backdrop : undefined,
                setBackdrop,
              }}
              box={box}
              isShown={hasActions}
              isEditable={isEditable}
            />
          )}
        </>
      )}
    </figure>
  )
}

/** What is open for a card, as long as the picture that it is about lies on top. */
function useOpenFor<What extends 'points' | 'crop' | 'compare'>(
  what: What,
  nodeId: Id,
  assetId: Id | undefined,
): Open<What> | undefined {
  const open = useOpen(what, nodeId)
  return open?.assetId === assetId ? open : undefined
}
