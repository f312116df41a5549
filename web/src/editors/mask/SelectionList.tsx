import { Plus, Trash2 } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { useEditor } from '../../canvas/editor'
import { greyPixels, type Mask, resizeMask } from '../../pixels/mask'
import { Button, IconButton } from '../../ui/Button'
import type { MaskWorking } from './mask-work'
import { type MaskWork, maxSelections, type publishedOf } from './selections'

interface Props {
  work: MaskWork
  published: ReturnType<typeof publishedOf>
  /** Selections cannot be changed now. */
  disabled: boolean
  masks: MaskWorking
}

/** The selections of a picture, as they will be published. */
export function SelectionList({ work: { active, selections }, published, disabled, masks }: Props) {
  const { assetUrl } = useEditor()
  return (
    <section className="room-list" aria-label="选区">
      <header>
        选区<span className="num">{selections.length}</span>
      </header>
      <ul>
        {selections.map(({ id, name, mask }) => {
          const record = published.find(item => item.id === id)
          return (
            <li key={id} data-current={id === active || undefined}>
              <button
                type="button"
                className="selection"
                aria-pressed={id === active}
                disabled={disabled}
                onClick={() => masks.activate(id)}
              >
                {mask || !record ? (
                  <Thumbnail mask={mask} />
                ) : (
                  <img src={assetUrl(record.assetId, { width: 128 })} alt="" draggable={false} />
                )}
                <span className="clip">{name}</span>
              </button>
              {id === active && (
                <IconButton
                  icon={Trash2}
                  label="删除选区"
                  disabled={disabled || selections.length < 2}
                  onClick={masks.remove}
                />
              )}
            </li>
          )
        })}
      </ul>
      <Button
        icon={Plus}
        disabled={disabled || selections.length >= maxSelections}
        onClick={masks.add}
      >
        新建选区
      </Button>
    </section>
  )
}

const thumbnailSide = 106

/** A mask in black and white. */
function Thumbnail({ mask }: { mask?: Mask }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useLayoutEffect(() => {
    if (!canvas.current || !mask) return
    const scale = thumbnailSide / Math.max(mask.width, mask.height)
    const [width, height] = [mask.width, mask.height].map(side =>
      Math.max(1, Math.round(side * scale)),
    )
    Object.assign(canvas.current, { width, height })
    const pixels = greyPixels(resizeMask(mask, { width, height }))
    canvas.current.getContext('2d')?.putImageData(new ImageData(pixels, width, height), 0, 0)
  }, [mask])
  return <canvas ref={canvas} />
}
