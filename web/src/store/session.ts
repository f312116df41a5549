import type { StoreApi } from 'zustand/vanilla'
import type { GenerationProgress } from '../api/generations'
import type { Board } from '../model/board/board'
import type { Step } from '../model/graph/steps'
import type { Background, CanvasDocument, Dataflow, Id, View } from '../model/types'

/** How far the request of a running node is. Lives in the session only. */
export type RunProgress = GenerationProgress

export interface CanvasSessionState {
  /** Null until a canvas is open or the first edit has created one. */
  canvasId: Id | null
  title: string
  editable: boolean
  opening: boolean
  /** The current graph. Never changed in place. */
  graph: Dataflow
  /** What the server counts its changes by; 0 before there is a canvas. */
  revision: number
  /** The older board of the same canvas, with all changes so far. */
  board: Board
  /** What undo and redo take back, the last one first. */
  past: readonly Step[]
  future: readonly Step[]
  background: Background
  view: View
  /** What was picked when the canvas was stored. */
  selectedId: Id | null
  /** One line; the newest message replaces the older one. */
  status: string
  saveError: { message: string; conflict: boolean } | null
  pendingSaves: number
  /** The nodes whose runs this page waits for. */
  runs: ReadonlyMap<Id, RunProgress>
}

export interface EditOptions {
  /**
   * False for what is no step of the user: results, the state of an order, drafts. It is shown and saved like all else,
   * and undo and redo leave it where it is. Default true.
   */
  record?: boolean
  /** Edits in a row with the same mark are one step, such as the words typed in one visit of a field. */
  typing?: symbol
  /** For what arrives some time after it was wanted, such as files: what was undone meanwhile can still be redone. */
  keepsRedo?: boolean
  /** The card that orders something now. Undo stops there when the step before is about other cards. */
  ranId?: Id
}

/**
 * One open canvas. A plain store outside React: the editor reads slices of `state`, everything that
 * changes the canvas calls one of these functions.
 */
export interface CanvasSession {
  state: StoreApi<CanvasSessionState>

  /**
   * Applies `change` to the graph of this moment, lets display nodes take what now arrives at their
   * inputs, shows the result and appends a save. Resolves once the server has answered: true when it
   * was stored, false when it was refused, failed, or the canvas is read-only. A change that returns
   * the same object saves nothing; it resolves once the saves before it have ended, true when the
   * server holds that graph.
   */
  edit(change: (graph: Dataflow) => Dataflow, options?: EditOptions): Promise<boolean>
  /**
   * Changes the older board, and with `changeGraph` the graph in the same save. `change` is applied again to what the
   * server has put there meanwhile, so it must give the same for the same board.
   */
  editBoard(
    change: (board: Board) => Board,
    changeGraph?: (graph: Dataflow) => Dataflow,
  ): Promise<boolean>
  /** Each takes back only what its step changed; see `model/graph/steps.ts`. */
  undo(): void
  redo(): void

  /** Shown at once, saved when it has rested for half a second. */
  setView(view: View): void
  setBackground(background: Background): void
  setStatus(message: string): void

  /**
   * Loads a canvas; false when it cannot be opened. A session of this window that had the canvas before
   * finishes its saves first and stores nothing afterwards: late results would put the two into conflict.
   */
  open(canvasId: Id): Promise<boolean>
  /** The id of the canvas, creating it when there is none yet; null when that fails. */
  ensureCanvas(): Promise<Id | null>
  /** Sends the current state again after a failed save. */
  retrySave(): Promise<boolean>
  /**
   * For calls that make the server change this canvas. Runs `call` in turn with the saves, then takes over
   * what the answered canvas holds, except for newer local edits. Rejects as `call` does.
   */
  adopt(call: () => Promise<CanvasDocument | null>): Promise<void>
  /** Counts `work` as unsaved until it settles, such as a file on its way to the canvas. */
  countUnsaved<T>(work: Promise<T>): Promise<T>
  hasUnsavedChanges(): boolean
  /** Saves a view that is still waiting. Call it when the page is left. */
  leave(): void

  /** Only `runs/running-work.ts` calls it. */
  setRun(nodeId: Id, progress: RunProgress | null): void
}
