import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { canvasAssetUrl } from '../api/assets'
import { readBoardModels } from '../api/board'
import { messageOf } from '../api/request'
import { createViewport, type Viewport } from '../canvas/viewport'
import { type Board, itemOfBoard } from '../model/board/board'
import { type BoardModel, type BoardModule, suits } from '../model/board/modules'
import { inks, type Pen } from '../model/board/objects'
import type { BoardItem } from '../model/document/board-schema'
import type { Box, Id } from '../model/types'
import { type BoardJobs, createBoardJobs } from '../runs/board-jobs'
import { createRunningWork, type RunningWork } from '../runs/running-work'
import type { CanvasSession } from '../store/session'
import { useSession } from '../store/use-session'
import { showBoard } from './view-commands'

export type BoardTool = 'move' | 'hand' | 'subject' | 'box' | 'brush' | 'pen' | 'lasso' | 'line'

/** What the user is in the middle of. Nothing of it is stored. */
export interface BoardState {
  /** The picture that the modules work on. */
  selectedId: Id | null
  /** Notes, drawings and groups. */
  objectIds: ReadonlySet<Id>
  module: BoardModule
  tool: BoardTool
  mode: 'add' | 'subtract'
  brush: number
  /** The part of the selected picture that is to stay, while one is chosen. */
  crop: Box | null
  pen: Pen
  /** What is wanted of the whole picture. */
  wish: string
  models: readonly BoardModel[]
  modelIds: Partial<Record<BoardModule, Id>>
  past: readonly Board[]
  future: readonly Board[]
  /** What the board does that the user waits for; one thing at a time. */
  busy: 'upload' | 'order' | 'subject' | 'picture' | null
  /** Regions without a name: empty while one is looked for, else why none was found. */
  naming: ReadonlyMap<Id, string>
}

/** The older board of one canvas, as its parts share it. */
export interface BoardEditor {
  session: CanvasSession
  request: typeof fetch
  state: StoreApi<BoardState>
  viewport: Viewport
  work: RunningWork
  jobs: BoardJobs
  /** Changes the board as one step, under the rules of `session.editBoard`. */
  edit: CanvasSession['editBoard']
  undo(): void
  redo(): void
  select(id: Id | null): void
  selectObjects(ids: Iterable<Id>): void
  selected(): BoardItem | undefined
  assetUrl(assetId: Id): string
  notify(message: string): void
  loadModels(): Promise<void>
  /** Does one thing at a time, and says what went wrong with it. */
  run(
    what: NonNullable<BoardState['busy']>,
    task: () => Promise<void>,
    failure: string,
  ): Promise<void>
}

const undoSteps = 30

/** Brings back an earlier board. Results that have come since were paid and stay. */
const restore =
  (earlier: Board) =>
  (board: Board): Board => {
    const known = new Set(earlier.items.map(({ id }) => id))
    const arrived = board.items.filter(({ id, kind }) => kind === 'result' && !known.has(id))
    return { ...earlier, title: board.title, items: [...earlier.items, ...arrived] }
  }

export function createBoardEditor(session: CanvasSession, request: typeof fetch): BoardEditor {
  const state = createStore<BoardState>(() => ({
    selectedId: session.state.getState().selectedId,
    objectIds: new Set(),
    module: 'precision',
    tool: 'move',
    mode: 'add',
    brush: 32,
    crop: null,
    pen: { style: 'solid', width: 4, colour: inks[0] },
    wish: '',
    models: [],
    modelIds: {},
    past: [],
    future: [],
    busy: null,
    naming: new Map(),
  }))
  const { getState: get, setState: set } = state
  const boardNow = () => session.state.getState().board
  const work = createRunningWork(session)
  const notify = (message: string) => session.setStatus(message)
  const select = (selectedId: Id | null) => set({ selectedId, objectIds: new Set(), crop: null })

  const board: BoardEditor = {
    session,
    request,
    state,
    viewport: createViewport(session),
    work,
    jobs: createBoardJobs({
      session,
      work,
      request,
      onPlaced(id) {
        select(id)
        const item = itemOfBoard(boardNow(), id)
        if (item) showBoard(board, [item])
      },
    }),
    edit(...change) {
      set({ past: [...get().past, boardNow()].slice(-undoSteps), future: [] })
      return session.editBoard(...change)
    },
    undo() {
      const { past, future } = get()
      const earlier = past.at(-1)
      if (!earlier) return
      set({ past: past.slice(0, -1), future: [...future, boardNow()] })
      session.editBoard(restore(earlier))
    },
    redo() {
      const { past, future } = get()
      const later = future.at(-1)
      if (!later) return
      set({ past: [...past, boardNow()], future: future.slice(0, -1) })
      session.editBoard(restore(later))
    },
    select,
    selectObjects: ids => set({ objectIds: new Set(ids), selectedId: null, crop: null }),
    selected: () => itemOfBoard(boardNow(), get().selectedId),
    assetUrl(assetId) {
      const { canvasId } = session.state.getState()
      return canvasId ? canvasAssetUrl(canvasId, assetId) : ''
    },
    notify,
    async loadModels() {
      try {
        set({ models: await readBoardModels(request) })
      } catch (error) {
        notify(messageOf(error, '模型配置加载失败，请刷新后重试'))
      }
    },
    async run(what, task, failure) {
      if (get().busy) return
      set({ busy: what })
      try {
        await session.countUnsaved(task())
      } catch (error) {
        notify(messageOf(error, failure))
      } finally {
        set({ busy: null })
      }
    },
  }
  return board
}

const Context = createContext<BoardEditor | null>(null)

export const BoardProvider = Context.Provider

export function useBoardEditor(): BoardEditor {
  const board = useContext(Context)
  if (!board) throw new Error('not inside a board')
  return board
}

export const useBoardState = <T>(slice: (state: BoardState) => T): T =>
  useStore(useBoardEditor().state, slice)

export const useBoard = <T>(slice: (board: Board) => T): T =>
  useSession(useBoardEditor().session, ({ board }) => slice(board))

export function useSelectedItem(): BoardItem | undefined {
  const selectedId = useBoardState(state => state.selectedId)
  return useBoard(board => itemOfBoard(board, selectedId))
}

/** The models of a module, and the one that it works with. */
export function modelOf({ models, modelIds, module }: BoardState) {
  const choices = models.filter(model => suits(module, model))
  return { choices, model: choices.find(({ id }) => id === modelIds[module]) ?? choices[0] }
}
