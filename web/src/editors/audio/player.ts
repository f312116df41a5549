import { createStore, type StoreApi } from 'zustand/vanilla'
import { messageOf } from '../../api/request'
import { playedParts } from '../../model/media/audio-playback'
import type { AudioEdit } from '../../model/types'

/** What is played: the stretch of an edit between two times, as played at normal speed. */
export interface Program {
  edit: AudioEdit
  start: number
  end: number
  loop?: boolean
}

export interface AudioPlayer {
  state: StoreApi<{ isPlaying: boolean; position: number }>
  /** Another program stops what plays. */
  setProgram(program: Program): void
  setSpeed(speed: number): void
  setVolume(volume: number): void
  seek(position: number): void
  toggle(): void
  stop(): void
  /** Gives back the audio output, of which a browser has few. */
  close(): void
}

interface Sound {
  sources: AudioBufferSourceNode[]
  stopFollowing(): void
}

/** Time to hand everything to the sound output. */
const leadTime = 0.015

const isSame = (a: Program, b: Program) =>
  a.edit === b.edit && a.start === b.start && a.end === b.end && a.loop === b.loop

/** Plays edits as they stand, without making a file of them. `load` is asked before every start. */
export function createAudioPlayer(
  load: () => Promise<AudioBuffer>,
  onError: (message: string) => void,
): AudioPlayer {
  const state = createStore(() => ({ isPlaying: false, position: 0 }))
  let program: Program | undefined
  let speed = 1
  let volume = 1
  let output: { context: AudioContext; master: GainNode } | undefined
  let sound: Sound | undefined
  /** Counts starts and stops: one that was overtaken does nothing more. */
  let turn = 0

  function openOutput() {
    if (output) return output
    const context = new AudioContext()
    const master = context.createGain()
    master.gain.value = volume
    master.connect(context.destination)
    output = { context, master }
    return output
  }

  function silence(): void {
    turn += 1
    sound?.stopFollowing()
    for (const source of sound?.sources ?? []) {
      source.stop()
      source.disconnect()
    }
    sound = undefined
  }

  function stop(position = state.getState().position): void {
    silence()
    state.setState({ isPlaying: false, position })
    output?.context.suspend()
  }

  async function play(): Promise<void> {
    silence()
    if (!program) return
    const current = turn
    const { position } = state.getState()
    const from = position >= program.start && position < program.end ? position : program.start
    state.setState({ isPlaying: true, position: from })
    try {
      // Before anything is awaited: browsers let sound begin with a press only.
      const { context, master } = openOutput()
      const [buffer] = await Promise.all([load(), context.resume()])
      if (turn === current) sound = begin(program, from, buffer, context, master)
    } catch (error) {
      if (turn !== current) return
      stop()
      onError(messageOf(error, '播放失败'))
    }
  }

  function begin(
    { edit, end }: Program,
    from: number,
    buffer: AudioBuffer,
    context: AudioContext,
    master: GainNode,
  ): Sound {
    const startsAt = context.currentTime + leadTime
    const sources = playedParts(edit, from, end, speed).map(part => {
      const source = context.createBufferSource()
      source.buffer = buffer
      source.playbackRate.value = speed
      const at = startsAt + part.delay
      let last: AudioNode = source
      const through = (points: { at: number; value: number }[]) => {
        const gain = context.createGain()
        points.forEach((point, i) => {
          if (i === 0) gain.gain.setValueAtTime(point.value, at)
          else gain.gain.linearRampToValueAtTime(point.value, at + point.at)
        })
        last = last.connect(gain)
      }
      through([{ at: 0, value: part.gain }])
      part.fades.forEach(through)
      last.connect(master)
      source.start(at, part.offset, part.length)
      return source
    })

    let frame = 0
    const follow = () => {
      const position = from + Math.max(0, context.currentTime - startsAt) * speed
      if (position < end) {
        state.setState({ position })
        frame = requestAnimationFrame(follow)
      } else if (program?.loop) {
        state.setState({ position: program.start })
        play()
      } else {
        stop(end)
      }
    }
    frame = requestAnimationFrame(follow)
    return { sources, stopFollowing: () => cancelAnimationFrame(frame) }
  }

  const restart = () => {
    if (state.getState().isPlaying) play()
  }

  return {
    state,
    setProgram(next) {
      const isChanged = program && !isSame(program, next)
      program = next
      if (isChanged && state.getState().isPlaying) stop()
    },
    setSpeed(next) {
      if (next === speed) return
      speed = next
      restart()
    },
    setVolume(next) {
      volume = next
      if (output) output.master.gain.value = next
    },
    seek(position) {
      state.setState({ position })
      restart()
    },
    toggle: () => (state.getState().isPlaying ? stop() : void play()),
    stop: () => stop(),
    close() {
      silence()
      output?.context.close()
      output = undefined
    },
  }
}
