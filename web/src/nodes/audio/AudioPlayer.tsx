import { Pause, Play, Volume2, VolumeX } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { messageOf } from '../../api/request'
import { useEditor } from '../../canvas/editor'
import { loadDecodedAudio } from '../../editors/audio/decoded-audio'
import type { FilePlayer } from '../../editors/audio/file-player'
import {
  useAudioPlayer,
  useFilePlayer,
  useIsPlaying,
  usePosition,
} from '../../editors/audio/use-player'
import { Waveform } from '../../editors/audio/Waveform'
import { audioTime, keptLength, newAudioEdit } from '../../model/media/audio-edit'
import type { AudioEdit, Id } from '../../model/types'
import { Button, IconButton } from '../../ui/Button'
import { classes } from '../../ui/classes'
import { Slider } from '../../ui/Slider'
import './audio.css'

type Player = Pick<FilePlayer, 'state' | 'seek' | 'toggle'>

interface Props {
  title: string
  address: string
  assetId: Id
  edit?: AudioEdit
  /** Loads the sound from then on. */
  isWanted: boolean
  /** While the editor plays it. */
  isSuspended: boolean
  onEdit?: () => void
}

/** All that a card keeps of a sound: the samples themselves are asked for when it plays. */
interface Drawn {
  address: string
  peaks: Float32Array
  duration: number
  /** All of it, as an edit. */
  whole: AudioEdit
}

async function read(request: typeof fetch, address: string, assetId: Id): Promise<Drawn> {
  const { buffer, peaks } = await loadDecodedAudio(request, address)
  const { duration } = buffer
  return { address, peaks, duration, whole: newAudioEdit(assetId, duration) }
}

export function AudioPlayer(props: Props) {
  const { title, address, assetId, edit, isWanted, isSuspended, onEdit } = props
  const { request } = useEditor()
  const [drawn, setDrawn] = useState<Drawn>()
  /** Why there are no samples. A sound without an edit plays all the same. */
  const [undrawn, setUndrawn] = useState('')
  const [fault, setFault] = useState('')
  const [told, setTold] = useState(0)
  const [volume, setVolume] = useState({ level: 1, isMuted: false })
  const known = drawn?.address === address ? drawn : undefined
  const mustLoad = isWanted && !known && !undrawn
  const error = fault || (edit && undrawn)
  const forgetFaults = () => {
    setUndrawn('')
    setFault('')
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: another file gets its own chance
  useEffect(() => {
    forgetFaults()
    setTold(0)
  }, [address])
  useEffect(() => {
    if (!mustLoad) return
    let isCurrent = true
    read(request, address, assetId).then(
      sound => isCurrent && setDrawn(sound),
      reason => isCurrent && setUndrawn(messageOf(reason, '音频加载失败')),
    )
    return () => {
      isCurrent = false
    }
  }, [request, address, assetId, mustLoad])

  const sound = useMemo(() => known && { ...known, edit: edit ?? known.whole }, [known, edit])
  const length = sound ? keptLength(sound.edit) : edit ? 0 : told
  const loudness = volume.isMuted ? 0 : volume.level
  const editPlayer = useAudioPlayer({
    load: async () => (await loadDecodedAudio(request, address)).buffer,
    program: edit && sound && { edit, start: 0, end: length },
    volume: loudness,
    onError: setFault,
  })
  const filePlayer = useFilePlayer(address, loudness, { onError: setFault, onDuration: setTold })
  const player = edit ? editPlayer : filePlayer
  useEffect(() => {
    if (isSuspended) player.stop()
    return player.stop
  }, [player, isSuspended])
  useEffect(() => {
    if (undrawn && !edit) filePlayer.open()
  }, [filePlayer, undrawn, edit])

  return (
    <div
      className="audio-player"
      onDoubleClick={event => {
        if (!onEdit || (event.target as Element).closest('.audio-row')) return
        event.stopPropagation()
        onEdit()
      }}
    >
      <p className="clip">{title}</p>
      <div className="audio-wave">
        <Waveform sound={sound} compact />
        {length > 0 && <Progress player={player} length={length} />}
      </div>
      {error ? (
        <p className="audio-row" role="alert">
          <span className="clip" title={error}>
            {error}
          </span>
          <Button onClick={forgetFaults}>重试</Button>
        </p>
      ) : (
        <div className="audio-row">
          <PlayButton player={player} isReady={!edit || sound !== undefined} />
          <Time player={player} length={length} />
          <span className="audio-volume">
            <IconButton
              icon={volume.isMuted ? VolumeX : Volume2}
              label={volume.isMuted ? '取消静音' : '静音'}
              onClick={() => setVolume({ ...volume, isMuted: !volume.isMuted })}
            />
            <Slider
              label="音量"
              data-keeps-keys=""
              min={0}
              max={1}
              step={0.05}
              value={volume.isMuted ? 0 : volume.level}
              onChange={level => setVolume({ level, isMuted: false })}
            />
          </span>
        </div>
      )}
    </div>
  )
}

function PlayButton({ player, isReady }: { player: Player; isReady: boolean }) {
  const isPlaying = useIsPlaying(player)
  return (
    <IconButton
      icon={isPlaying ? Pause : Play}
      label={isPlaying ? '暂停音频' : '播放音频'}
      disabled={!isReady}
      onClick={player.toggle}
      data-keeps-keys=""
    />
  )
}

function Progress({ player, length }: { player: Player; length: number }) {
  const position = usePosition(player)
  return (
    <Slider
      data-keeps-keys=""
      className={classes('is-cover', position === 0 && 'is-unused')}
      label="播放进度"
      min={0}
      max={length}
      step={0.01}
      value={Math.min(position, length)}
      aria-valuetext={audioTime(position)}
      onChange={player.seek}
    />
  )
}

function Time({ player, length }: { player: Player; length: number }) {
  const position = usePosition(player)
  return (
    <span className="muted num">
      {audioTime(position)} / {audioTime(length)}
    </span>
  )
}
