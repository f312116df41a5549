import type { DataflowNode } from '../model/types'

/**
 * How a card gets its content.
 *
 * The stage draws the card itself: its place, frame, heading and ports. What fills it is the component that
 * `contents.ts` names for the node's kind. It takes `CardProps`, finds the open canvas in `useEditor()`, and
 * changes it through the functions in `canvas/commands/`. Whatever it shows of other nodes it reads with
 * `useGraph(session, graph => …)`, which renders it again only when that answer changes.
 *
 * A press on a button, link, field, slider or player belongs to that control; anywhere else it picks and moves
 * the card. An element with `data-control` keeps presses for itself as well. One with `data-lift`, the id of a
 * picture, can be dragged off the card. One with `data-scrolls` takes the wheel while its card is the only one selected.
 * A control that sends what was written on the card says `data-writes-on="nowhere"`.
 * Cards lie in a scaled layer: sizes are graph units. `--inverse-scale` keeps the lines around a selected card
 * at their width on screen.
 */
export interface CardProps {
  node: DataflowNode
  isEditable: boolean
  isSelected: boolean
  /** It is the only thing selected. */
  hasActions: boolean
}
