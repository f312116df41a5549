import { useEffect, useRef, useState } from 'react'
import { closeExpansion } from '../../canvas/commands/expand'
import { type Editor, useEditor, useScene } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import {
  closedLayout,
  type ExpandLayout,
  readExpandLayout,
  targetSize,
} from '../../model/edits/expand-layout'
import { inputAssets } from '../../model/flow/values'
import { boxOnScreen, keepInView } from '../../model/geometry/view'
import { keepExpandLayout } from '../../model/graph/expansions'
import type { Box } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { isComposing } from '../../ui/keys'
import { contained, Portal } from '../../ui/Portal'
import { useActions } from '../../ui/use-actions'
import { OverPicture } from '../OverPicture'
import { Order } from '../room/Order'
import { usePicture } from '../use-picture'
import { ExpandFrame } from './ExpandFrame'
import { ExpandOrder } from './ExpandOrder'

/** Enlarges the picture that is wired into a node, in a frame that is drawn around it on the canvas. */
export function ExpandEditor({ node, viewBefore }: EditorProps<'expand'>) {
  const editor = useEditor()
  const assetId = useGraph(editor.session, graph => inputAssets(graph, node.id, 'source')[0])
  const card = useScene(({ boxes }) => boxes.get(node.id))
  const { size, hasFailed } = usePicture(assetId)
  const [dragged, setDragged] = useState<ExpandLayout>()
  const actions = useActions()
  const isOrdering = actions.busy.size > 0
  const layout = dragged ?? readExpandLayout(node)
  const scale = card && size ? card.width / size.width : 1

  const close = () => closeExpansion(editor, node.id, viewBefore)
  useEffect(() => {
    if (!assetId) editor.close(node.id)
  }, [editor, assetId, node.id])

  const target = size && targetSize(size, layout.margins)
  const frame = target &&
    card && {
      x: card.x + (layout.x - layout.margins.left) * scale,
      y: card.y + (layout.y - layout.margins.top) * scale,
      width: target.width * scale,
      height: target.height * scale,
    }
  useInSight(editor, dragged ? undefined : frame)

  const change = (next: ExpandLayout) =>
    editor.edit(graph => keepExpandLayout(graph, node.id, next))
  const pressKey = (event: React.KeyboardEvent) => {
    if (event.key !== 'Escape' || isComposing(event) || event.defaultPrevented) return
    event.stopPropagation()
    if (!isOrdering) close()
  }
  if (!assetId) return null
  return (
    <>
      {size && (
        <OverPicture nodeId={node.id}>
          <div onKeyDown={pressKey}>
            <ExpandFrame
              url={editor.assetUrl(assetId)}
              picture={size}
              scale={scale}
              layout={layout}
              disabled={isOrdering}
              onDrag={setDragged}
              onChange={change}
            />
          </div>
        </OverPicture>
      )}
      <Portal>
        <div
          {...contained}
          onKeyDown={event => {
            event.stopPropagation()
            pressKey(event)
          }}
        >
          {size ? (
            <ExpandOrder
              node={node}
              assetId={assetId}
              picture={size}
              layout={layout}
              actions={actions}
              onLayout={change}
              onReset={() => change(closedLayout)}
              onClose={close}
            />
          ) : (
            <Order>
              <ErrorLine>{hasFailed && '无法载入原图'}</ErrorLine>
              <span className="gap" />
              <Button onClick={close}>返回画布</Button>
            </Order>
          )}
        </div>
      </Portal>
    </>
  )
}

/** Keeps the frame between the bars of the stage, whenever it has changed. */
function useInSight({ viewport }: Editor, frame: Box | undefined): void {
  const latest = useRef(frame)
  latest.current = frame
  const key = frame && [frame.x, frame.y, frame.width, frame.height].join()
  useEffect(() => {
    const box = latest.current
    if (!key || !box || viewport.size.width === 0) return
    const { target } = viewport
    const view = keepInView(target, viewport.size, boxOnScreen(box, target))
    if (view !== target) viewport.move(view)
  }, [viewport, key])
}
