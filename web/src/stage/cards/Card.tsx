import { type CSSProperties, memo, useLayoutEffect, useRef, useState } from 'react'
import { pick } from '../../canvas/commands/selection'
import { useEditor, useEditorState } from '../../canvas/editor'
import type { SceneCard } from '../../canvas/scene'
import { focusNodes } from '../../canvas/view-commands'
import { scaleStyle } from '../../canvas/viewport'
import { estimatedHeight, portRows, portSpacing } from '../../model/geometry/cards'
import type { Corner } from '../../model/geometry/gestures'
import { cardHeading, isMediaKind } from '../../model/nodes/kinds'
import type { DataflowNode } from '../../model/types'
import { lookOf } from '../../nodes/contents'
import { classes } from '../../ui/classes'
import './card.css'
import { Heading } from './Heading'
import { Ports } from './Ports'

/** How high a body is taken to be while it has never been drawn. */
function bodyStyle(node: DataflowNode, rows: number): CSSProperties {
  const height = estimatedHeight(node, rows) - rows * portSpacing - 12
  return { '--body-height': `${Math.max(0, height)}px` } as CSSProperties
}

interface Props {
  card: SceneCard
  isEditable: boolean
  isSelected: boolean
  hasActions: boolean
}

/** One node: a sheet with its heading, its ports, and the content that its kind asks for. */
export const Card = memo(function Card({ card, isEditable, isSelected, hasActions }: Props) {
  const { node, width, minHeight, ports } = card
  const editor = useEditor()
  const { measures, viewport } = editor
  const element = useRef<HTMLElement>(null)
  const isStackTarget = useEditorState(state => state.stackTarget === node.id)
  const open = useEditorState(state => (state.open?.id === node.id ? state.open.what : undefined))
  useLayoutEffect(() => {
    if (element.current) return measures.watch(node.id, element.current)
  }, [measures, node.id])

  const isMedia = isMediaKind(node.kind)
  const rows = portRows(ports)
  // Once it was drawn a folded card keeps its body: it may hold words that are being typed.
  const [hasBody, setHasBody] = useState(!node.collapsed)
  if (!hasBody && !node.collapsed) setHasBody(true)
  const isText = node.kind === 'text-display'
  const { Content } = lookOf(node.kind)
  const content = (
    <Content node={node} isEditable={isEditable} isSelected={isSelected} hasActions={hasActions} />
  )
  return (
    <article
      ref={element}
      className={classes(
        'card',
        isMedia ? 'is-media' : 'is-ticket',
        isSelected && 'is-selected',
        hasActions && 'is-alone',
        isStackTarget && 'is-stack-target',
        (isSelected || isStackTarget) && 'is-scaled',
        node.collapsed && 'is-collapsed',
      )}
      aria-label={node.title || cardHeading(node).title}
      aria-current={isSelected || undefined}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: Enter picks it, then shows it closely
      tabIndex={0}
      onKeyDown={event => {
        if (event.key !== 'Enter' || event.target !== event.currentTarget) return
        event.preventDefault()
        if (hasActions && !event.shiftKey) focusNodes(editor, [node.id])
        else pick(editor, node.id, event.shiftKey)
      }}
      data-id={node.id}
      data-kind={node.kind}
      data-status={node.status}
      data-open={open}
      data-writes-on="here"
      style={{
        left: node.x,
        top: node.y,
        width,
        [isText ? 'height' : 'minHeight']: minHeight,
        ...(!isMedia && bodyStyle(node, rows)),
        ...scaleStyle(viewport, isSelected || isStackTarget),
      }}
    >
      {!isMedia && <Heading node={node} rows={rows} isEditable={isEditable} />}
      {isMedia
        ? content
        : hasBody && (
            <div className="card-body" hidden={node.collapsed}>
              {content}
            </div>
          )}
      {isText && isSelected && isEditable && <Corners />}
      <Ports nodeId={node.id} ports={ports} isEditable={isEditable} />
    </article>
  )
})

const corners = {
  'top-left': '左上角',
  'top-right': '右上角',
  'bottom-left': '左下角',
  'bottom-right': '右下角',
} as const satisfies Record<Corner, string>

/** The handles that change the size of a text card. */
function Corners() {
  return Object.entries(corners).map(([corner, name]) => (
    <span
      key={corner}
      className={`corner is-${corner}`}
      data-corner={corner}
      title={`调整文本框${name}`}
    />
  ))
}
