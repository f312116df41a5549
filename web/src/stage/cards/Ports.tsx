import { memo } from 'react'
import type { PlacedPort } from '../../canvas/scene'
import { type PortType, portTypeLabels } from '../../model/nodes/kinds'
import type { Id } from '../../model/types'
import { classes } from '../../ui/classes'
import './ports.css'

/** The colour of what a port carries. */
const categories: Readonly<Record<PortType, string>> = {
  Image: 'is-image',
  Images: 'is-image',
  Video: 'is-video',
  Audio: 'is-audio',
  Text: 'is-chat',
  FileRef: 'is-chat',
  Model3D: 'is-chat',
}

function tooltip({ label, type, multiple, inactive }: PlacedPort): string {
  if (inactive) return '切换到多模态参考模式后使用'
  return [label, portTypeLabels[type], multiple && '多输入'].filter(Boolean).join(' · ')
}

interface Props {
  nodeId: Id
  ports: readonly PlacedPort[]
  isEditable: boolean
}

/** Where wires begin and end. They are drawn with the mouse, so the keyboard passes them by. */
export const Ports = memo(function Ports({ nodeId, ports, isEditable }: Props) {
  return ports.map(port => {
    const { id, label, direction, type, connected, inactive, multiple, top } = port
    const title = tooltip(port)
    return (
      <span key={id} className={`port-place is-${direction}`} style={{ top }}>
        <button
          type="button"
          tabIndex={-1}
          className={classes(
            'port',
            categories[type],
            connected && 'is-linked',
            multiple && 'is-multiple',
            inactive && 'is-inactive',
          )}
          disabled={!isEditable}
          data-node={nodeId}
          data-port={id}
          data-direction={direction}
          data-type={type}
          data-writes-on="nowhere"
          aria-label={title}
          title={title}
        />
        <small>{inactive ? '切换模式后使用' : label}</small>
      </span>
    )
  })
})
