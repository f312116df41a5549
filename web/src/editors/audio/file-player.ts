import { createStore } from 'zustand/vanilla'
import type { AudioPlayer } from './player'

export interface FilePlayer extends Pick<AudioPlayer, 'state' | 'seek' | 'toggle' | 'stop'> {
  /** Reads the head of the file, which tells its length. */
  open(): void
  setVolume(volume: number): void
  close(): void
}

export interface Listener {
  onError: (message: string) => void
  /** In seconds. It may be told more than once. */
  onDuration: (duration: number) => void
}

/** Plays a file as it is. The browser reads it piece by piece, so it may be as long as it likes. */
export function createFilePlayer(address: string, listener: Listener): FilePlayer {
  const state = createStore(() => ({ isPlaying: false, position: 0 }))
  let volume = 1
  let frame = 0
  /** There is none until it is needed: a canvas may show dozens of sounds. */
  let element: HTMLAudioElement | undefined

  function open(): HTMLAudioElement {
    if (element) return element
    const sound = new Audio()
    const follow = () => {
      state.setState({ position: sound.currentTime })
      frame = requestAnimationFrame(follow)
    }
    sound.onplay = () => {
      state.setState({ isPlaying: true })
      cancelAnimationFrame(frame)
      follow()
    }
    sound.onpause = () => {
      cancelAnimationFrame(frame)
      state.setState({ isPlaying: false, position: sound.currentTime })
    }
    sound.ondurationchange = () => {
      if (Number.isFinite(sound.duration)) listener.onDuration(sound.duration)
    }
    sound.onerror = () => {
      cancelAnimationFrame(frame)
      state.setState({ isPlaying: false })
      element = undefined // another try reads it anew
      const isLost = sound.error?.code === MediaError.MEDIA_ERR_NETWORK
      listener.onError(isLost ? '音频加载失败，请重试' : '此音频格式无法播放')
    }
    sound.preload = 'metadata'
    sound.volume = volume
    sound.src = address
    element = sound
    return sound
  }

  return {
    state,
    open,
    setVolume(next) {
      volume = next
      if (element) element.volume = next
    },
    seek(position) {
      state.setState({ position })
      open().currentTime = position
    },
    toggle() {
      const sound = open()
      // Faults come as events.
      if (sound.paused) sound.play().catch(() => {})
      else sound.pause()
    },
    stop: () => element?.pause(),
    close() {
      cancelAnimationFrame(frame)
      if (!element) return
      element.onerror = null
      element.pause()
      element.removeAttribute('src')
      element = undefined
    },
  }
}
