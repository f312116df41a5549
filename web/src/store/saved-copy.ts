import { StaleRevisionError, saveCanvas } from '../api/canvases'
import { type Board, boardOf, emptyBoard, withBoard } from '../model/board/board'
import { haveSameContent } from '../model/document/same'
import { reuseEqual } from '../model/reuse'
import type { CanvasDocument } from '../model/types'

/** A canvas as the server holds it, as far as this window knows. */
export class SavedCopy {
  /** As the server confirmed it last; null until it has. */
  canvas: CanvasDocument | null = null
  /** What was sent since. The server may have stored it, although nobody heard of that. */
  private unheard: { canvas: CanvasDocument; boardEdits: number }[] = []
  /** Of the older board, still to be stored. The server may put results there at any time. */
  private boardEdits: ((board: Board) => Board)[] = []
  private readonly request: typeof fetch

  constructor(request: typeof fetch) {
    this.request = request
  }

  /**
   * Stores the copy, once there is one, with a change, and takes the answer. Where another window has made a revision that
   * says nothing new, it goes on from there; any other one is a `StaleRevisionError`.
   */
  async store(change: (canvas: CanvasDocument) => CanvasDocument): Promise<CanvasDocument> {
    const changed = change(this.canvas as CanvasDocument)
    const boardEdits = this.boardEdits.length
    const sent = boardEdits > 0 ? withBoard(changed, this.boardIn(changed)) : changed
    this.unheard.push({ canvas: sent, boardEdits })
    try {
      const answer = await saveCanvas(this.request, sent)
      this.unheard = []
      this.boardEdits = this.boardEdits.slice(boardEdits)
      this.canvas = { ...answer, state: reuseEqual(sent.state, answer.state) }
      return this.canvas
    } catch (error) {
      const stored = error instanceof StaleRevisionError && error.body.canvas
      if (stored && this.takeRevision(stored as CanvasDocument)) return this.store(change)
      throw error
    }
  }

  /** Goes on from the revision of another window when that only says what this one knows; else false. */
  private takeRevision(stored: CanvasDocument): boolean {
    const known = [
      ...(this.canvas ? [{ canvas: this.canvas, boardEdits: 0 }] : []),
      ...this.unheard,
    ]
    const same = known.find(({ canvas }) => haveSameContent(canvas, stored))
    if (!same || stored.revision === this.canvas?.revision) return false
    this.boardEdits = this.boardEdits.slice(same.boardEdits)
    this.unheard = []
    this.canvas = stored
    return true
  }

  /** Goes out with the next `store`, on top of whatever the server has put on the board until then. */
  changeBoard(change: (board: Board) => Board): void {
    this.boardEdits = [...this.boardEdits, change]
  }

  get board(): Board {
    return this.canvas ? this.boardIn(this.canvas) : emptyBoard
  }

  private boardIn(canvas: CanvasDocument): Board {
    return this.boardEdits.reduce((board, change) => change(board), boardOf(canvas))
  }
}
