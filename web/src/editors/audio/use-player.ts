import { useEffect, useMemo, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { createFilePlayer, type FilePlayer, type Listener } from './file-player'
import { type AudioPlayer, createAudioPlayer, type Program } from './player'

interface Options {
  load: () => Promise<AudioBuffer>
  /** Undefined until the length of the sound is known. */
  program?: Program
  speed?: number
  volume?: number
  onError: (message: string) => void
}

/** A player for as long as the component is there. */
export function useAudioPlayer(options: Options): AudioPlayer {
  const latest = useRef(options)
  latest.current = options
  const [player] = useState(() =>
    createAudioPlayer(
      () => latest.current.load(),
      message => latest.current.onError(message),
    ),
  )
  const { program, speed = 1, volume = 1 } = options
  const { edit, start = 0, end = 0, loop } = program ?? {}
  useEffect(() => {
    if (edit) player.setProgram({ edit, start, end, loop })
  }, [player, edit, start, end, loop])
  useEffect(() => player.setSpeed(speed), [player, speed])
  useEffect(() => player.setVolume(volume), [player, volume])
  useEffect(() => player.close, [player])
  return player
}

/** A player for the file at an address, for as long as the component is there. */
export function useFilePlayer(address: string, volume: number, listener: Listener): FilePlayer {
  const latest = useRef(listener)
  latest.current = listener
  const player = useMemo(
    () =>
      createFilePlayer(address, {
        onError: message => latest.current.onError(message),
        onDuration: duration => latest.current.onDuration(duration),
      }),
    [address],
  )
  useEffect(() => player.setVolume(volume), [player, volume])
  useEffect(() => player.close, [player])
  return player
}

type Played = Pick<AudioPlayer, 'state'>

export const useIsPlaying = ({ state }: Played) => useStore(state, ({ isPlaying }) => isPlaying)

/** Changes with every frame while something plays: use it in a component of its own. */
export const usePosition = ({ state }: Played) => useStore(state, ({ position }) => position)
