import { Maximize, Minus, Plus, Redo2, Undo2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { IconButton } from '../../ui/Button'
import type { Surface } from '../surface/surface'

interface Step {
  label: string
  disabled: boolean
  onClick: () => void
}

interface Props {
  surface: Surface
  /** Names the percentage. */
  zoomLabel: string
  undo?: Step
  redo?: Step
  /** Beside undo and redo. */
  children?: ReactNode
}

/** Undo and zoom of a room. */
export function ViewBar({ surface, zoomLabel, undo, redo, children }: Props) {
  const scale = useStore(surface.state, ({ view }) => view.scale)
  return (
    <div className="bar zoom-bar">
      {undo && <IconButton icon={Undo2} {...undo} />}
      {redo && <IconButton icon={Redo2} {...redo} />}
      {children}
      {undo && <hr />}
      <IconButton icon={Minus} label="缩小" onClick={() => surface.zoomBy(0.8)} />
      <output className="num zoom-label" aria-label={zoomLabel} title={zoomLabel}>
        {Math.round(scale * 100)}%
      </output>
      <IconButton icon={Plus} label="放大" onClick={() => surface.zoomBy(1.25)} />
      <IconButton icon={Maximize} label="适应画面" onClick={surface.fit} />
    </div>
  )
}
