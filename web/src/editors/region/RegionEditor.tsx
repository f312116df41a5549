import { useState } from 'react'
import { messageOf } from '../../api/request'
import { useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { centredFrame } from '../../model/geometry/crop'
import { growBy } from '../../model/geometry/magnify'
import { defaultFeather, readLocalEdit } from '../../model/nodes/local-edit'
import type { Box } from '../../model/types'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Slider } from '../../ui/Slider'
import { CropFrame } from '../crop/CropFrame'
import { RatioTools } from '../crop/RatioTools'
import { type FrameShape, free, ratioOf } from '../crop/ratios'
import { Order } from '../room/Order'
import { Room } from '../room/Room'
import { ViewBar } from '../room/ViewBar'
import { PictureSurface } from '../surface/PictureSurface'
import { createSurface } from '../surface/surface'
import { copyWidth, type SurfaceTask } from '../surface/task'
import { usePicture } from '../use-picture'
import { firstRegion, publishRegion } from './region'
import './region.css'

/** Frames the region of a picture that a local-edit node gives on. */
export function RegionEditor({ node, sourceId }: EditorProps<'region'>) {
  const editor = useEditor()
  const [surface] = useState(createSurface)
  const { size: picture, hasFailed } = usePicture(sourceId)
  /** As it was drawn; missing while nobody has moved it. */
  const [drawn, setDrawn] = useState<Box>()
  /** Once one was picked. */
  const [picked, setPicked] = useState<FrameShape>()
  const [feather, setFeather] = useState(() => readLocalEdit(node).featherPercent)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const shape = picked ?? { id: free, isTurned: false }
  const ratio = picture && ratioOf(shape.id, shape.isTurned, picture)

  // The node as it was opened: what arrives meanwhile must not move the frame.
  const [opened] = useState(node)
  const undrawn = () =>
    picture && (picked ? centredFrame(picture, ratio) : firstRegion(opened, sourceId, picture))
  const region = drawn ?? undrawn()
  const reshape = (next: FrameShape) => {
    setPicked(next)
    setDrawn(undefined)
  }
  const close = () => {
    if (!isBusy) editor.close(node.id)
  }
  const confirm = async () => {
    if (!picture || !region || isBusy) return
    setBusy(true)
    setError('')
    try {
      await publishRegion(editor, node.id, sourceId, picture, region, feather)
      editor.close(node.id)
    } catch (reason) {
      setError(messageOf(reason, '局部裁切保存失败'))
      setBusy(false)
    }
  }

  const task: SurfaceTask | undefined = picture && {
    picture,
    wheelGrowth: growBy(1.15),
    rightMoves: true,
  }
  const status = region
    ? `X:${region.x} Y:${region.y} · ${region.width} × ${region.height}`
    : '载入中…'
  return (
    <Room
      label="局部编辑选区编辑器"
      title="局部编辑 · 框选区域"
      status={hasFailed ? '' : status}
      onClose={close}
      onKey={event => {
        const isOnControl = (event.target as Element).closest('button, input, [role="listbox"]')
        if (event.key !== 'Enter' || isOnControl) return
        event.preventDefault()
        confirm()
      }}
    >
      {task && region && (
        <PictureSurface
          surface={surface}
          task={task}
          url={editor.assetUrl(sourceId, { width: copyWidth })}
        >
          <div className="region">
            <CropFrame picture={task.picture} frame={region} ratio={ratio} onChange={setDrawn} />
          </div>
        </PictureSurface>
      )}
      {task && <ViewBar surface={surface} zoomLabel="选区缩放比例" />}
      <Order isWide>
        <RatioTools
          label="选区比例"
          resetLabel="重置选区"
          shape={shape}
          ratio={ratio}
          preferAbove
          onFit={reshape}
        />
        <hr />
        <Softness value={feather} onChange={setFeather} />
        <span className="gap" />
        <ErrorLine>{hasFailed ? '无法载入原图' : error}</ErrorLine>
        <Button disabled={isBusy} onClick={close}>
          返回画布
        </Button>
        <Button kind="seal" busy={isBusy} disabled={!region} onClick={confirm}>
          {isBusy ? '裁切保存中…' : '确认选区'}
        </Button>
      </Order>
    </Room>
  )
}

/** How softly the edited region will blend into the picture. */
function Softness({ value, onChange }: { value: number; onChange: (percent: number) => void }) {
  const isDefault = value === defaultFeather
  return (
    <>
      <span className="room-setting" role="group" aria-label="高级设置">
        边缘柔和度
        <Slider label="边缘柔和度" min={0} max={25} value={value} onChange={onChange} />
        <output className="num">{isDefault ? '自动' : `${value}%`}</output>
      </span>
      <Button disabled={isDefault} onClick={() => onChange(defaultFeather)}>
        恢复默认
      </Button>
    </>
  )
}
