import { useLayoutEffect, useRef } from 'react'
import { waveformBars } from '../../model/media/waveform'
import type { AudioEdit } from '../../model/types'
import './waveform.css'

interface Props {
  /** Nothing while the sound is loading. */
  sound?: { peaks: Float32Array; duration: number; edit: AudioEdit }
  compact?: boolean
}

const maxWidth = 32_760
const margin = 12

/** What plays, as loud as it plays. It is drawn again only when that or its width changes. */
export function Waveform({ sound, compact = false }: Props) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const { peaks, duration, edit } = sound ?? {}
  useLayoutEffect(() => {
    const element = canvas.current
    if (!element) return
    const height = compact ? 80 : 180
    const step = compact ? 2 : 3
    const barWidth = compact ? 1.5 : 2

    const draw = (width: number) => {
      const ratio = Math.min(2, window.devicePixelRatio)
      element.width = Math.min(maxWidth, Math.round(width * ratio))
      element.height = height * ratio
      const context = element.getContext('2d', { willReadFrequently: true })
      if (!context || width === 0) return
      context.scale(element.width / width, ratio)
      context.fillStyle = getComputedStyle(element).color
      if (!peaks || !duration || !edit) {
        context.fillRect(0, height / 2 - 1, width, 2)
        return
      }
      waveformBars(peaks, duration, edit, Math.max(1, Math.floor(width / step))).forEach(
        (value, i) => {
          const bar = Math.max(2, Math.min(1, value) * (height - margin))
          context.fillRect(i * step, (height - bar) / 2, barWidth, bar)
        },
      )
    }
    const observer = new ResizeObserver(([{ contentRect }]) => draw(contentRect.width))
    observer.observe(element)
    // Light and dark paper have different ink.
    const theme = new MutationObserver(() => draw(element.clientWidth))
    theme.observe(document.documentElement, { attributeFilter: ['data-desktop-theme'] })
    return () => {
      observer.disconnect()
      theme.disconnect()
    }
  }, [peaks, duration, edit, compact])
  return <canvas ref={canvas} className="waveform" />
}
