import { type ReactNode, useLayoutEffect, useRef } from 'react'
import type { Surface } from './surface'
import type { SurfaceTask } from './task'
import './picture-surface.css'

interface Props {
  surface: Surface
  task: SurfaceTask
  /** Of the picture that is shown. */
  url?: string
  /** The picture has no ground of its own. */
  isSeeThrough?: boolean
  /** Lies over the picture and moves with it; it may take presses of its own. */
  children?: ReactNode
}

/** A picture that is drawn on, in the whole of the positioned element around it. */
export function PictureSurface({ surface, task, url, isSeeThrough, children }: Props) {
  const stage = useRef<HTMLDivElement>(null)
  const over = useRef<HTMLCanvasElement>(null)
  const running = useRef<HTMLCanvasElement>(null)
  const ring = useRef<HTMLElement>(null)
  const latest = useRef(task)

  useLayoutEffect(() => {
    if (!stage.current || !over.current || !running.current || !ring.current) return
    const canvases = [over.current, running.current] as const
    const parts = { stage: stage.current, canvases, ring: ring.current }
    return surface.attach(parts, () => latest.current)
  }, [surface])
  useLayoutEffect(() => {
    latest.current = task
    surface.redraw()
  })

  const { brush = 0, hand, press, subtracts } = task
  const pointer = hand ? 'hand' : brush > 0 ? 'brush' : press && 'cross'
  return (
    <div ref={stage} className="picture-surface" data-pointer={pointer}>
      <div className={isSeeThrough ? 'is-see-through' : undefined}>
        {url && <img src={url} alt="" draggable={false} />}
      </div>
      <canvas ref={over} />
      <canvas ref={running} />
      <div>{children}</div>
      <i ref={ring} hidden={pointer !== 'brush'} data-subtracts={subtracts || undefined} />
    </div>
  )
}
