import { Pause, Play, Repeat, Scissors, Trash2, ZoomIn, ZoomOut } from 'lucide-react'
import { clamp } from '../../model/limits'
import { audioTime } from '../../model/media/audio-edit'
import { maySplit } from '../../model/media/audio-timeline'
import type { AudioEdit } from '../../model/types'
import { Button, IconButton } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { Slider } from '../../ui/Slider'
import type { AudioPlayer } from './player'
import { useIsPlaying, usePosition } from './use-player'

export const maxZoom = 8

const speeds = [0.5, 0.75, 1, 1.25, 1.5, 2].map(speed => ({
  value: String(speed),
  label: `${speed}×`,
}))

interface Props {
  edit: AudioEdit
  player: AudioPlayer
  loop: boolean
  setLoop: (loop: boolean) => void
  speed: number
  setSpeed: (speed: number) => void
  zoom: number
  setZoom: (zoom: number) => void
  onSplit: () => void
  onDelete: () => void
}

export function Toolbar(props: Props) {
  const { edit, player, loop, setLoop, speed, setSpeed, zoom, setZoom, onSplit, onDelete } = props
  const isPlaying = useIsPlaying(player)
  const zoomBy = (factor: number) => setZoom(clamp(zoom * factor, 1, maxZoom))
  return (
    <div className="audio-tools">
      <IconButton
        icon={isPlaying ? Pause : Play}
        label="播放 / 暂停 (空格)"
        size={20}
        onClick={player.toggle}
      />
      <IconButton
        icon={Repeat}
        label="循环试听"
        aria-pressed={loop}
        onClick={() => setLoop(!loop)}
      />
      <Position player={player} />
      <Select
        look="plain"
        label="播放速度"
        options={speeds}
        value={String(speed)}
        onChange={value => setSpeed(Number(value))}
      />
      <hr />
      <SplitButton edit={edit} player={player} onSplit={onSplit} />
      <Button
        icon={Trash2}
        aria-label="删除片段"
        title="删除选中片段 (Delete)"
        disabled={edit.segments.length < 2}
        onClick={onDelete}
      >
        删除
      </Button>
      <span />
      <IconButton icon={ZoomOut} label="缩小波形" onClick={() => zoomBy(1 / 1.5)} />
      <Slider label="波形缩放" min={1} max={maxZoom} step={0.1} value={zoom} onChange={setZoom} />
      <IconButton icon={ZoomIn} label="放大波形" onClick={() => zoomBy(1.5)} />
    </div>
  )
}

function Position({ player }: { player: AudioPlayer }) {
  return <output className="num">{audioTime(usePosition(player))}</output>
}

function SplitButton({ edit, player, onSplit }: Pick<Props, 'edit' | 'player' | 'onSplit'>) {
  return (
    <Button
      icon={Scissors}
      aria-label="分割音频"
      title="在播放指针处分割"
      disabled={!maySplit(edit, usePosition(player))}
      onClick={onSplit}
    >
      分割
    </Button>
  )
}
