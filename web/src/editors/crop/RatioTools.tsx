import { ArrowLeftRight, RotateCcw } from 'lucide-react'
import { IconButton } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { type FrameShape, ratioOptions } from './ratios'

interface Props {
  label: string
  resetLabel: string
  shape: FrameShape
  /** Width by height, as the shape asks for it. */
  ratio?: number
  preferAbove?: boolean
  /** The frame is to be fitted anew, also for the shape that it has. */
  onFit: (shape: FrameShape) => void
}

/** Picks the shape of a frame, turns it, and fits the frame again. */
export function RatioTools({ label, resetLabel, shape, ratio, preferAbove, onFit }: Props) {
  return (
    <>
      <Select
        look="plain"
        label={label}
        preferAbove={preferAbove}
        options={ratioOptions}
        value={shape.id}
        onChange={id => onFit({ id, isTurned: false })}
      />
      <IconButton
        icon={ArrowLeftRight}
        label="切换横竖比例"
        disabled={!ratio || ratio === 1}
        onClick={() => onFit({ ...shape, isTurned: !shape.isTurned })}
      />
      <IconButton icon={RotateCcw} label={resetLabel} onClick={() => onFit(shape)} />
    </>
  )
}
