import { createStore } from 'zustand/vanilla'
import { createCanvas, readCanvas, StaleRevisionError, saveCanvas } from '../api/canvases'
import { messageOf } from '../api/request'
import { type Board, boardOf, emptyBoard, withBoard } from '../model/board/board'
import { convertCanvasToDataflow } from '../model/document/convert'
import { followInputs } from '../model/graph/links'
import { keepRunState } from '../model/nodes/run-state'
import { reuseEqual } from '../model/reuse'
import type { CanvasDocument, Dataflow, Id } from '../model/types'
import type { CanvasSession, CanvasSessionState } from './session'

interface Options {
  request: typeof fetch
  /** Told when the first edit has created the canvas. */
  onCreated?: (canvasId: Id) => void
}

const undoSteps = 30
const viewRest = 500
const empty: Dataflow = { nodes: [], links: [] }

/** The session that holds each canvas of this window, and when its saves so far have ended. */
const holders = new Map<Id, { saved(): Promise<unknown> }>()

export function createCanvasSession({ request, onCreated }: Options): CanvasSession {
  const state = createStore<CanvasSessionState>(() => ({
    canvasId: null,
    title: '',
    editable: true,
    opening: false,
    graph: empty,
    revision: 0,
    board: emptyBoard,
    past: [],
    future: [],
    background: 'dots',
    view: { x: 0, y: 0, scale: 1 },
    selectedId: null,
    status: '',
    saveError: null,
    pendingSaves: 0,
    runs: new Map(),
  }))
  const { getState: get, setState: set } = state

  /** The canvas as the server confirmed it last. */
  let saved: CanvasDocument | null = null
  /** Everything that reads or writes the canvas on the server waits for what was asked for before. */
  let chain: Promise<unknown> = Promise.resolve()
  let creating: Promise<Id | null> | null = null
  /** The number of local changes, and how many of them the server holds. A save sends all so far. */
  let edits = 0
  let storedEdits = 0
  /** What was changed on the older board since; the server may put results there at any time. */
  let boardEdits: ((board: Board) => Board)[] = []
  let pendingWork = 0
  let viewTimer: ReturnType<typeof setTimeout> | undefined

  const holder = { saved: () => chain }
  const isTakenOver = () => {
    const { canvasId } = get()
    return canvasId !== null && holders.get(canvasId) !== holder
  }
  const mayEdit = () => get().editable && !get().opening && !isTakenOver()

  function inTurn<T>(task: () => Promise<T>): Promise<T> {
    const result = chain.then(task)
    chain = result.catch(() => undefined)
    return result
  }

  const currentBoard = (canvas: CanvasDocument) =>
    boardEdits.reduce((board, change) => change(board), boardOf(canvas))

  /** Makes an answer the saved copy, and shows it unless the user has gone on in the meantime. */
  function take(canvas: CanvasDocument, isNewest: boolean): void {
    saved = canvas
    set({ revision: canvas.revision, board: reuseEqual(get().board, currentBoard(canvas)) })
    if (!isNewest) return
    const { dataflow: graph = empty, background = 'dots' } = canvas.state
    set({ title: canvas.title, graph, background })
  }

  /** Stores a state on top of the saved copy, and takes the answer. */
  async function send(canvas: CanvasDocument, asOf: number): Promise<void> {
    const sentEdits = boardEdits.length
    const sent = sentEdits > 0 ? withBoard(canvas, currentBoard(canvas)) : canvas
    const answer = await saveCanvas(request, sent)
    boardEdits = boardEdits.slice(sentEdits)
    take({ ...answer, state: reuseEqual(sent.state, answer.state) }, edits === asOf)
    storedEdits = asOf
  }

  /** Appends a save of what is shown now. */
  function save(): Promise<boolean> {
    if (!get().canvasId) ensureCanvas()
    const { graph: dataflow, background, view } = get()
    const asOf = edits
    set({ pendingSaves: get().pendingSaves + 1 })
    return inTurn(async () => {
      try {
        // After a conflict the server holds somebody else's changes; sending ours would undo them.
        if (!saved || get().saveError?.conflict) return false
        await send({ ...saved, state: { ...saved.state, dataflow, background, view } }, asOf)
        set({ saveError: null })
        return true
      } catch (error) {
        const conflict = error instanceof StaleRevisionError
        set({ saveError: { message: messageOf(error, '画布保存失败'), conflict } })
        return false
      } finally {
        set({ pendingSaves: get().pendingSaves - 1 })
      }
    })
  }

  function show(graph: Dataflow, stacks: Partial<CanvasSessionState>): Promise<boolean> {
    edits += 1
    set({ graph: followInputs(graph), ...stacks })
    return save()
  }

  function ensureCanvas(): Promise<Id | null> {
    const { canvasId } = get()
    if (canvasId) return Promise.resolve(canvasId)
    creating ??= inTurn(async () => {
      try {
        saved = await createCanvas(request)
        holders.set(saved.id, holder)
        set({ canvasId: saved.id, title: saved.title })
        onCreated?.(saved.id)
        return saved.id
      } catch (error) {
        const status = '无法创建画布'
        set({ status, saveError: { message: messageOf(error, status), conflict: false } })
        return null
      } finally {
        creating = null
      }
    })
    return creating
  }

  function saveView(): void {
    clearTimeout(viewTimer)
    viewTimer = undefined
    const { view } = get()
    const before = saved?.state.view
    const moved = before?.x !== view.x || before.y !== view.y || before.scale !== view.scale
    if (saved && mayEdit() && moved) save()
  }

  async function load(canvasId: Id): Promise<void> {
    const { canvas, editable } = await readCanvas(request, canvasId)
    const converted = convertCanvasToDataflow(canvas)
    take(converted, true)
    const { view, selectedId } = converted.state
    set({ canvasId, editable, view, selectedId, past: [], future: [], saveError: null })
    if (converted === canvas || !editable) return
    await send(converted, edits).catch(error => {
      set({ status: messageOf(error, '新版节点布局暂未保存') })
    })
  }

  return {
    state,

    async edit(change, { record = true } = {}) {
      if (!mayEdit()) return false
      const { graph, past } = get()
      const changed = change(graph)
      if (changed !== graph) {
        return show(changed, record ? { past: [...past, graph].slice(-undoSteps), future: [] } : {})
      }
      const asOf = edits
      await chain
      return storedEdits >= asOf
    },

    editBoard(change, changeGraph = graph => graph) {
      if (!mayEdit()) return Promise.resolve(false)
      boardEdits = [...boardEdits, change]
      set({ board: change(get().board) })
      return show(changeGraph(get().graph), {})
    },

    undo() {
      const { graph, past, future } = get()
      const earlier = past.at(-1)
      if (!earlier || !mayEdit()) return
      show(keepRunState(earlier, graph), { past: past.slice(0, -1), future: [...future, graph] })
    },

    redo() {
      const { graph, past, future } = get()
      const later = future.at(-1)
      if (!later || !mayEdit()) return
      show(keepRunState(later, graph), { past: [...past, graph], future: future.slice(0, -1) })
    },

    setView(view) {
      set({ view })
      clearTimeout(viewTimer)
      viewTimer = setTimeout(saveView, viewRest)
    },

    setBackground(background) {
      if (!mayEdit()) return
      edits += 1
      set({ background })
      save()
    },

    setStatus: status => set({ status }),

    open(canvasId) {
      set({ opening: true, status: '' })
      const before = holders.get(canvasId)
      holders.set(canvasId, holder)
      return inTurn(async () => {
        try {
          if (before !== holder) await before?.saved()
          await load(canvasId)
          return true
        } catch (error) {
          set({ status: messageOf(error, '无法打开画布，请刷新后重试') })
          return false
        } finally {
          set({ opening: false })
        }
      })
    },

    ensureCanvas,
    retrySave: save,

    adopt: call =>
      inTurn(async () => {
        if (isTakenOver()) return
        const canvas = await call()
        if (!canvas || canvas.id !== saved?.id || get().saveError?.conflict) return
        const isNewest = storedEdits === edits
        take({ ...canvas, state: reuseEqual(saved.state, canvas.state) }, isNewest)
      }),

    async countUnsaved(work) {
      pendingWork += 1
      try {
        return await work
      } finally {
        pendingWork -= 1
      }
    },

    hasUnsavedChanges: () => get().pendingSaves > 0 || storedEdits < edits || pendingWork > 0,

    leave() {
      if (viewTimer !== undefined) saveView()
    },

    setRun(nodeId, progress) {
      const runs = new Map(get().runs)
      if (progress) runs.set(nodeId, progress)
      else runs.delete(nodeId)
      set({ runs })
    },
  }
}
