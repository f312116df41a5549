import { Brush, CircleDashed, Lasso, SquareDashed, Wand } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { selectAlike } from '../../api/media'
import { messageOf } from '../../api/request'
import { useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { isStrokeKept } from '../../model/edits/selection'
import { wheelGrowth } from '../../model/geometry/magnify'
import type { Point } from '../../model/types'
import { drawSegment, drawStroke as fillStroke } from '../../pixels/draw-stroke'
import { emptyMask } from '../../pixels/mask'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Slider } from '../../ui/Slider'
import { useAutosave } from '../../ui/use-autosave'
import { Order } from '../room/Order'
import { Room } from '../room/Room'
import { Tools } from '../room/Tools'
import { ViewBar } from '../room/ViewBar'
import { createFilm } from '../surface/film'
import { PictureSurface } from '../surface/PictureSurface'
import { drawStroke } from '../surface/stroke'
import { createSurface } from '../surface/surface'
import type { SurfaceTask } from '../surface/task'
import { useHeldKey } from '../surface/use-held-key'
import { loadMask } from './mask-files'
import { createMaskWorking } from './mask-work'
import { publish } from './publish'
import { SelectionList } from './SelectionList'
import { type Joining, joined, publishedOf, workingSize } from './selections'

const tools = [
  { id: 'rectangle', label: '矩形', icon: SquareDashed },
  { id: 'ellipse', label: '椭圆', icon: CircleDashed },
  { id: 'lasso', label: '套索', icon: Lasso },
  { id: 'brush', label: '画笔', icon: Brush },
  { id: 'wand', label: '魔棒', icon: Wand },
] as const

/** The list of selections with its margins. */
const listWidth = 232
/** Writing the draft takes a moment, which must not fall into the next stroke. */
const restTime = 400

const joiningOf = ({ ctrlKey, shiftKey }: PointerEvent): Joining =>
  ctrlKey ? 'subtract' : shiftKey ? 'add' : 'replace'

/** Draws selections on a picture, which its mask node gives on as black-and-white masks. */
export function MaskEditor({ node, sourceId }: EditorProps<'mask'>) {
  const editor = useEditor()
  const [surface] = useState(createSurface)
  const [film] = useState(createFilm)
  const [masks] = useState(() => createMaskWorking(editor, node, sourceId))
  const { source, work, steps, unkept, error: loadError } = useStore(masks.state)
  const isDrawing = useStore(surface.state, state => state.isDrawing)
  const [tool, setTool] = useState<(typeof tools)[number]['id']>('rectangle')
  const [brush, setBrush] = useState(24)
  const [isBusy, setBusy] = useState(false)
  const [status, setStatus] = useState('拖动制作选区 · Shift 加选 · Ctrl 减选')
  const [error, setError] = useState('')
  const isCtrlHeld = useHeldKey('ctrlKey')

  useEffect(() => {
    masks.open()
    return film.free
  }, [masks, film])
  useAutosave(unkept, masks.keepDraft, restTime)

  const attempt = async (task: () => Promise<void>, failure: string) => {
    setBusy(true)
    setError('')
    await task().catch(reason => setError(messageOf(reason, failure)))
    setBusy(false)
  }
  const close = () => {
    if (!isBusy) editor.close(node.id)
  }
  const finish = () =>
    attempt(async () => {
      if (!source || !work) return
      const isStored = await publish(editor, node, { id: sourceId, ...source }, work)
      if (isStored) masks.forgetDraft()
      editor.close(node.id)
    }, '保存失败')

  const mask = steps?.present
  const size = source && workingSize(source)
  const takeAlike = (at: Point, joining: Joining) =>
    attempt(async () => {
      if (!source || !size || !mask) return
      const pixel = (side: 'width' | 'height', place: number) =>
        Math.min(source[side] - 1, Math.floor((place * source[side]) / size[side]))
      const place = { x: pixel('width', at.x), y: pixel('height', at.y) }
      const { canvasId } = editor.session.state.getState()
      const found = await selectAlike(editor.request, canvasId ?? '', {
        assetId: sourceId,
        ...place,
      })
      const added = await loadMask(editor.assetUrl(found), size, 'red')
      masks.change(joined(mask, added, joining === 'subtract' ? joining : 'add'))
      setStatus('选区已更新')
    }, '识别失败')

  const task: SurfaceTask | undefined = size && {
    picture: size,
    listWidth,
    wheelGrowth,
    brush: tool === 'brush' ? brush : undefined,
    subtracts: isCtrlHeld,
    draw: layer => mask && film.draw(layer, mask),
    press(point, event, layer) {
      if (!mask || isBusy) return undefined
      setError('')
      const joining = joiningOf(event)
      if (tool === 'wand') {
        takeAlike(point, joining)
        return undefined
      }
      const drawn = emptyMask(size)
      const stroke = {
        width: brush,
        shape: tool === 'brush' ? undefined : tool,
        operation: joining === 'subtract' ? joining : 'add',
        onPiece: (from: Point, to: Point) => drawSegment(drawn, from, to, brush),
      } as const
      return drawStroke(layer, point, stroke, finished => {
        if (finished.shape && isStrokeKept(finished)) {
          fillStroke(drawn, { ...finished, operation: 'add' })
        }
        masks.change(joined(mask, drawn, joining))
      })
    },
  }

  const isHeld = isBusy || isDrawing
  const stepWith = (key: string, isBack: boolean) => {
    if (isHeld) return
    if (key === 'z' && isBack) masks.undo()
    else masks.redo()
  }
  return (
    <Room
      label="蒙版选区编辑器"
      title="蒙版编辑"
      status={status}
      onClose={close}
      onKey={event => {
        const key = event.key.toLowerCase()
        if (!(event.ctrlKey || event.metaKey) || (key !== 'z' && key !== 'y')) return
        event.preventDefault()
        stepWith(key, !event.shiftKey)
      }}
    >
      {task && <PictureSurface surface={surface} task={task} url={editor.assetUrl(sourceId)} />}
      <Tools label="选区工具" tools={tools} current={tool} onPick={setTool} />
      {work && (
        <SelectionList
          work={work}
          published={publishedOf(node, sourceId)}
          disabled={isHeld}
          masks={masks}
        />
      )}
      <ViewBar
        surface={surface}
        zoomLabel="蒙版缩放比例"
        undo={{
          label: '撤销选区编辑',
          disabled: isHeld || !steps?.past.length,
          onClick: masks.undo,
        }}
        redo={{
          label: '重做选区编辑',
          disabled: isHeld || !steps?.future.length,
          onClick: masks.redo,
        }}
      />
      <Order>
        {tool === 'brush' && (
          <span className="room-setting">
            画笔大小
            <Slider label="画笔大小" min={2} max={160} value={brush} onChange={setBrush} />
            <output className="num">{brush}</output>
          </span>
        )}
        <span className="gap" />
        <ErrorLine>{error || loadError}</ErrorLine>
        <Button disabled={isBusy} onClick={close}>
          保存草稿并关闭
        </Button>
        <Button kind="seal" busy={isBusy} disabled={!work || isDrawing} onClick={finish}>
          {isBusy ? '处理中…' : '完成并发布输出'}
        </Button>
      </Order>
    </Room>
  )
}
