import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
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

export const useIsPlaying = ({ state }: AudioPlayer) =>
  useStore(state, ({ isPlaying }) => isPlaying)

/** Changes with every frame while something plays: use it in a component of its own. */
export const usePosition = ({ state }: AudioPlayer) => useStore(state, ({ position }) => position)
