import { type CSSProperties, memo, useLayoutEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useEditor, useEditorState, useScene } from '../../canvas/editor'
import type { SceneWire } from '../../canvas/scene'
import { linkLabel } from '../../model/flow/link-label'
import type { Point } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { classes } from '../../ui/classes'
import './wires.css'

/** In steps, as each new value works out the style of every wire again. */
const roughly = (value: number) => 2 ** (Math.round(2 * Math.log2(value)) / 2)

/** All wires, and what the one in hand carries. */
export function Wires() {
  const { viewport } = useEditor()
  const wires = useScene(scene => scene.wires)
  const selected = useEditorState(state => state.selectedLink)
  const hovered = useEditorState(state => state.hoveredLink)
  const distance = useStore(viewport.settled, ({ view }) => roughly(1 / view.scale))
  const active = wires.get(selected ?? hovered ?? '')
  return (
    <>
      <svg className="wires" style={{ '--distance': distance } as CSSProperties} aria-hidden="true">
        {[...wires.values()].map(wire => (
          <Wire key={wire.link.id} wire={wire} isSelected={wire.link.id === selected} />
        ))}
      </svg>
      <div className="wire-labels is-scaled">
        {active && <WireLabel key={active.link.id} wire={active} />}
      </div>
    </>
  )
}

const Wire = memo(function Wire({ wire, isSelected }: { wire: SceneWire; isSelected: boolean }) {
  const { state } = useEditor()
  const { link, path } = wire
  return (
    <g
      className={classes('wire', isSelected && 'is-selected')}
      data-id={link.id}
      onPointerEnter={() => state.setState({ hoveredLink: link.id })}
      onPointerLeave={() => state.setState({ hoveredLink: null })}
    >
      <path className="wire-casing" d={path} />
      <path className="wire-line" d={path} />
      <path className="wire-reach" d={path} />
    </g>
  )
})

/** Stands in the middle of a wire. */
function WireLabel({ wire: { link, path } }: { wire: SceneWire }) {
  const { session } = useEditor()
  const text = useGraph(session, graph => linkLabel(graph, link))
  const [middle, setMiddle] = useState<Point>()
  useLayoutEffect(() => {
    const line = document.createElementNS('http://www.w3.org/2000/svg', 'path')
    line.setAttribute('d', path)
    const { x, y } = line.getPointAtLength(line.getTotalLength() / 2)
    setMiddle({ x, y })
  }, [path])
  return (
    <div className="wire-label" style={middle && { translate: `${middle.x}px ${middle.y}px` }}>
      {text}
    </div>
  )
}
