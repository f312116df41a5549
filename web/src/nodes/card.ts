import { createContext, type ReactNode, useContext } from 'react'
import type { StoreApi } from 'zustand/vanilla'
import type { Size } from '../model/geometry/box'
import type { PictureSizes } from '../model/geometry/cards'
import type { ToolKind } from '../model/graph/create'
import type { AudioEdit, Dataflow, DataflowNode, Id, Point, View } from '../model/types'
import type { NodeRunner } from '../runs/node-runner'
import type { ModelCatalog } from '../store/model-catalog'
import type { CanvasSession, EditOptions } from '../store/session'

/**
 * How a card gets its content.
 *
 * The canvas draws the card itself: its place, frame, heading and ports. What fills it is the component
 * that `contents.ts` names for the node's kind. It takes `CardProps`, and finds in `useCardHost()` the open
 * canvas and everything a card may do with it. Whatever it shows of other nodes it reads with
 * `useGraph(session, graph => …)`, which renders it again only when that answer changes.
 *
 * A press on a button, link, field, slider or player belongs to that control; anywhere else it picks and moves
 * the card. An element with `data-control` keeps presses for itself as well. One with `data-lift`, the id of a
 * picture, can be dragged off the card. One with `data-scrolls` takes the wheel while its card is selected.
 * Cards lie in a scaled layer: sizes are graph units. `--inverse-scale` keeps the lines around a selected card
 * at their width on screen; it has to be handed down with `--inverse-scale: inherit` by every element on the
 * way.
 */
export interface CardProps {
  node: DataflowNode
  isEditable: boolean
  isSelected: boolean
  /** False while several cards are selected, or this one is out of sight. */
  hasActions: boolean
  /** Set while the pictures of a stack lie side by side: to the right (1) or to the left (-1). */
  spread?: Direction
}

export type Direction = 1 | -1

/** The view as it came to rest last, and the size of the stage. */
export interface SettledView {
  view: View
  stage: Size
}

export interface CardActions {
  /**
   * Changes a node, as one undo step unless told otherwise, and marks what works with its outputs (or with one
   * of them) as out of date. Resolves as `CanvasSession.edit` does.
   */
  update(
    nodeId: Id,
    change: (node: DataflowNode) => DataflowNode,
    portId?: string,
    options?: EditOptions,
  ): Promise<boolean>
  /** Lets the user pick the file that a media node shows. */
  pickFile(nodeId: Id): void
  /** Lets the user pick pictures that an image node takes as references. */
  pickReferences(nodeId: Id): void
  /** Puts a frame or clip taken from a node's media on a card of its own. False when there is no room. */
  addExtracted(nodeId: Id, portId: 'frame' | 'output', assetId: Id): Promise<boolean>
  /** Describes a card's picture in words, for the node that made it. Resolves when they are there. */
  extractPrompt(nodeId: Id, assetId: Id): Promise<void>
  /** Changes the canvas as the user's next step. Resolves as `CanvasSession.edit` does. */
  edit(change: (graph: Dataflow) => Dataflow): Promise<boolean>
  /** Stores the edit of a node's sound, in the node or in a copy with that id; false when it was not stored. */
  saveAudio(nodeId: Id, edit: AudioEdit, copyId?: Id): Promise<boolean>
  /** Opens the mask or prompt node of the picture on a card. */
  openTool(nodeId: Id, kind: ToolKind): void
  /** One line at the lower edge of the stage. */
  notify(message: string): void
}

/**
 * What opens from the picture on a card. Each is there as soon as it is built, and its word appears on the cards
 * then.
 */
export interface PictureEditors {
  /** Lets the user mark places for the assistant, beginning with the mark of that id. */
  mark?(nodeId: Id, assetId: Id, markId?: string): void
  addToChat?(nodeId: Id, assetId: Id): void
  expand?(nodeId: Id): void
  retouch?(nodeId: Id, mode: 'remove-bg' | 'layers' | 'erase'): void
  editMask?(nodeId: Id): void
  /** Keeps a result that was only shown so far; false when it could not be stored. */
  adoptPreview?(nodeId: Id): Promise<boolean>
  /** For the edit job that a card waits for. */
  controlJob?(nodeId: Id, action: 'stop' | 'query' | 'again'): void
}

/** The user is setting points on one picture: marks for the assistant, or what a cut-out keeps. */
export interface PointSetting {
  kind: 'marks' | 'cutout'
  nodeId: Id
  assetId: Id
  /** In pixels of the picture. */
  points: readonly PicturePoint[]
  current?: string
  add(point: Point): void
  remove(id: string): void
  finish(): void
}

export interface PicturePoint extends Point {
  id: string
  label?: string
}

export interface CardHost {
  session: CanvasSession
  request: typeof fetch
  catalog: ModelCatalog
  runner: NodeRunner
  settled: StoreApi<SettledView>
  actions: CardActions
  editors: PictureEditors
  setting: StoreApi<{ points: PointSetting | null }>
  /** The entry that shares a medium, where sharing is on. */
  renderShare?(assetId: Id): ReactNode
  /** Empty while there is no canvas yet. */
  assetUrl(assetId: Id, options?: { width?: number; cover?: boolean }): string
  /** For the element that holds a card's picture: ports sit beside its middle. */
  watchPicture(nodeId: Id, element: HTMLElement): () => void
  /** Pixel sizes of pictures, as far as any has been found out. */
  pictures: StoreApi<{ pictures: PictureSizes }>
  /** Cards take the shape of their picture as soon as its size is known. */
  setPictureSize(assetId: Id, size: Size): void
}

const Host = createContext<CardHost | null>(null)

export const CardHostProvider = Host.Provider

export function useCardHost(): CardHost {
  const host = useContext(Host)
  if (!host) throw new Error('a card stands outside of a canvas')
  return host
}
