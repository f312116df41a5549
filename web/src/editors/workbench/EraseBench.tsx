import { Brush, CircleDashed, Hand, Lasso, SquareDashed } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { compactStroke, isStrokeKept, scaleStroke } from '../../model/edits/selection'
import { clamp } from '../../model/limits'
import { OneOf } from '../../ui/OneOf'
import { Slider } from '../../ui/Slider'
import { workingSize } from '../mask/selections'
import { Tools } from '../room/Tools'
import { createFilm } from '../surface/film'
import { drawStroke } from '../surface/stroke'
import { createSurface } from '../surface/surface'
import type { SurfaceTask } from '../surface/task'
import { useHeldKey } from '../surface/use-held-key'
import { type BenchProps, wheelGrowth } from './bench'
import { LocalBench } from './LocalBench'
import { createStrokeMask, useSoftEdge } from './selection-mask'
import { useEditDraft } from './use-edit-draft'
import { usePreview } from './use-preview'

const tools = [
  { id: 'brush', label: '画笔', icon: Brush, key: 'b' },
  { id: 'rectangle', label: '矩形', icon: SquareDashed, key: 'r' },
  { id: 'ellipse', label: '椭圆', icon: CircleDashed, key: 'o' },
  { id: 'lasso', label: '套索', icon: Lasso, key: 'l' },
  { id: 'hand', label: '拖动', icon: Hand, key: 'h' },
] as const
type Tool = (typeof tools)[number]['id']

const titledTools = tools.map(({ key, ...tool }) => ({
  ...tool,
  title:
    tool.id === 'hand' ? '拖动画面 (H) · 按住空格临时拖动' : `${tool.label} (${key.toUpperCase()})`,
}))

const operations = [
  { id: 'add', label: '添加选区' },
  { id: 'subtract', label: '减去选区', title: '减去选区 · 按住 Alt 临时减去' },
] as const

const brushes = { min: 1, max: 500, step: 5 }

/** Selects what shall go from a picture. */
export function EraseBench(props: BenchProps) {
  const { node, assetId, picture } = props
  const [surface] = useState(createSurface)
  const [film] = useState(createFilm)
  const size = workingSize(picture)
  const scale = size.width / picture.width
  const [maskOf] = useState(() => createStrokeMask(size, scale))
  const isDrawing = useStore(surface.state, state => state.isDrawing)
  const drafting = useEditDraft(node, 'erase', assetId, picture, isDrawing)
  const preview = usePreview(props)
  const [tool, setTool] = useState<Tool>('brush')
  const [brush, setBrush] = useState(40)
  const [operation, setOperation] = useState<'add' | 'subtract'>('add')
  const isAltHeld = useHeldKey('altKey')
  const { selection, featherPercent } = drafting.draft
  const { strokes } = selection
  const soft = useSoftEdge(selection, size, scale, featherPercent)
  useEffect(() => film.free, [film])

  const stepBrush = (by: number) => setBrush(now => clamp(now + by, brushes.min, brushes.max))
  const task: SurfaceTask = {
    picture: size,
    hand: tool === 'hand',
    rightMoves: true,
    brush: tool === 'brush' && !preview.isShown ? brush * scale : undefined,
    subtracts: isAltHeld || operation === 'subtract',
    wheelGrowth(turn, { altKey }) {
      if (!altKey) return wheelGrowth(turn)
      stepBrush(turn.deltaY < 0 ? brushes.step : -brushes.step)
      return 1
    },
    draw(layer) {
      if (strokes.length > 0 && !preview.isShown) film.shade(layer, maskOf(strokes), soft)
    },
    press(point, event, layer) {
      if (tool === 'hand' || preview.isShown) return undefined
      const stroke = {
        width: tool === 'brush' ? brush * scale : scale,
        shape: tool === 'brush' ? undefined : tool,
        operation: event.altKey ? 'subtract' : operation,
        spacing: Math.max(1, brush / 10) * scale,
        maxPoints: 3000,
      } as const
      return drawStroke(layer, point, stroke, finished => {
        const kept = compactStroke(scaleStroke(finished, 1 / scale))
        if (isStrokeKept(kept)) {
          drafting.change({ selection: { ...selection, strokes: [...strokes, kept] } })
        }
      })
    },
  }
  return (
    <LocalBench
      {...props}
      mode="erase"
      surface={surface}
      task={task}
      drafting={drafting}
      preview={preview}
      isReady={strokes.length > 0}
      onClear={() => drafting.change({ selection: { ...selection, strokes: [] } })}
      onToolKey={key => {
        const picked = tools.find(item => item.key === key)
        if (picked) setTool(picked.id)
        else if (key === '[') stepBrush(-brushes.step)
        else if (key === ']') stepBrush(brushes.step)
        else return false
        return true
      }}
      settings={
        <>
          <OneOf label="选区操作" options={operations} value={operation} onChange={setOperation} />
          <span className="room-setting">
            大小
            <Slider
              label="画笔大小"
              min={brushes.min}
              max={brushes.max}
              value={brush}
              onChange={setBrush}
            />
            <output className="num">{brush}</output>
          </span>
          <span className="room-setting">
            柔边
            <Slider
              label="柔边"
              min={0}
              max={25}
              value={featherPercent}
              onChange={drafting.setFeather}
            />
            <output className="num">{featherPercent}%</output>
          </span>
        </>
      }
    >
      <Tools label="擦除选区工具" tools={titledTools} current={tool} onPick={setTool} />
    </LocalBench>
  )
}
