import { useMemo } from 'react'
import { useEditor } from '../../canvas/editor'
import type { PointSetting } from '../../canvas/open'
import type { Size } from '../../model/geometry/box'
import { marksOf, pixelAt } from '../../model/nodes/image-marks'
import type { DataflowNode, Id } from '../../model/types'
import { classes } from '../../ui/classes'
import { isComposing } from '../../ui/keys'
import '../../ui/points.css'

interface Props {
  node: DataflowNode
  assetId: Id
  picture: Size
  setting?: PointSetting
}

/** Numbered places on a picture. While they are being set, a click adds one. */
export function Points({ node, assetId, picture, setting }: Props) {
  const { assistant } = useEditor()
  const marks = useMemo(() => marksOf(node, assetId), [node, assetId])
  const isCutout = setting?.kind === 'cutout'
  const points = setting?.points ?? marks
  if (!setting && !(assistant && points.length > 0)) return null
  return (
    <div
      className="picture-points"
      data-control={setting ? '' : undefined}
      onClick={event => {
        if (event.target !== event.currentTarget) return
        const frame = event.currentTarget.getBoundingClientRect()
        const pixel = pixelAt({ x: event.clientX, y: event.clientY }, frame, picture)
        if (pixel) setting?.add(pixel)
      }}
    >
      {setting && points.length === 0 && <p>点击图片添加标记点</p>}
      {points.map(({ id, x, y, label }, i) => (
        <button
          key={id}
          type="button"
          className={classes('num', setting?.current === id && 'is-current')}
          data-point=""
          style={{ left: `${(x / picture.width) * 100}%`, top: `${(y / picture.height) * 100}%` }}
          aria-label={isCutout ? `移除抠图点 ${i + 1}` : `标记 ${i + 1}：${label ?? ''}`}
          onClick={() => (isCutout ? setting.remove(id) : assistant?.mark(node.id, assetId, id))}
          onKeyDown={event => {
            const isRemoval = event.key === 'Delete' || event.key === 'Backspace'
            if (!setting || !isRemoval || event.repeat || event.ctrlKey || event.metaKey) return
            if (isComposing(event)) return
            event.preventDefault()
            event.stopPropagation()
            setting.remove(id)
          }}
        >
          {i + 1}
        </button>
      ))}
    </div>
  )
}
