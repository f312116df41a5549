import { createStore } from 'zustand/vanilla'
import { createCanvas, readCanvas, StaleRevisionError, saveCanvas } from '../api/canvases'
import { messageOf } from '../api/request'
import { type Board, boardOf, emptyBoard, withBoard } from '../model/board/board'
import { convertCanvasToDataflow } from '../model/document/convert'
import { haveSameContent } from '../model/document/same'
import { followInputs } from '../model/graph/links'
import { type Step, withChange } from '../model/graph/steps'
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

/** Stands for a session, and keeps nothing of it alive. */
interface Holder {
  /** Everything that reads or writes the canvas on the server waits for what was asked for before. */
  chain: Promise<unknown>
}

/** Who holds each canvas of this window. */
const holders = new Map<Id, Holder>()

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
  /** What was sent since the last answer. The server may have stored it, although nobody heard of that. */
  let unheard: { canvas: CanvasDocument; boardEdits: number }[] = []
  const holder: Holder = { chain: Promise.resolve() }
  let creating: Promise<Id | null> | null = null
  /** The number of local changes, and how many of them the server holds. A save sends all so far. */
  let edits = 0
  let storedEdits = 0
  /** What was changed on the older board since; the server may put results there at any time. */
  let boardEdits: ((board: Board) => Board)[] = []
  let pendingWork = 0
  /** What the last step was typed in. */
  let lastTyping: symbol | undefined
  let viewTimer: ReturnType<typeof setTimeout> | undefined

  const isTakenOver = () => {
    const { canvasId } = get()
    return canvasId !== null && holders.get(canvasId) !== holder
  }
  const mayEdit = () => get().editable && !get().opening && !isTakenOver()

  function inTurn<T>(task: () => Promise<T>): Promise<T> {
    const result = holder.chain.then(task)
    holder.chain = result.then(
      () => {},
      () => {},
    )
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

  /** Goes on from the revision of another window when that only says what this one knows; else false. */
  function takeRevision(stored: CanvasDocument): boolean {
    const known = [...(saved ? [{ canvas: saved, boardEdits: 0 }] : []), ...unheard]
    const same = known.find(({ canvas }) => haveSameContent(canvas, stored))
    if (!same || stored.revision === saved?.revision) return false
    boardEdits = boardEdits.slice(same.boardEdits)
    unheard = []
    saved = stored
    return true
  }

  /** Stores the saved copy with a change, and takes the answer. */
  async function send(
    change: (canvas: CanvasDocument) => CanvasDocument,
    asOf: number,
  ): Promise<void> {
    if (!saved) return
    const changed = change(saved)
    const sentEdits = boardEdits.length
    const sent = sentEdits > 0 ? withBoard(changed, currentBoard(changed)) : changed
    unheard.push({ canvas: sent, boardEdits: sentEdits })
    let answer: CanvasDocument
    try {
      answer = await saveCanvas(request, sent)
    } catch (error) {
      const stored = error instanceof StaleRevisionError && error.body.canvas
      if (stored && takeRevision(stored as CanvasDocument)) return send(change, asOf)
      throw error
    }
    unheard = []
    boardEdits = boardEdits.slice(sentEdits)
    take({ ...answer, state: reuseEqual(sent.state, answer.state) }, edits === asOf)
    storedEdits = asOf
  }

  /** Appends a save of what is shown now. With `isView` only the view has changed, and is not worth a word. */
  function save({ isView = false } = {}): Promise<boolean> {
    if (!get().canvasId) ensureCanvas()
    const { graph: dataflow, background, view } = get()
    const asOf = edits
    set({ pendingSaves: get().pendingSaves + 1 })
    return inTurn(async () => {
      try {
        // After a conflict the server holds somebody else's changes; sending ours would undo them.
        if (!saved || get().saveError?.conflict) return false
        const shown = { dataflow, background, view }
        await send(canvas => ({ ...canvas, state: { ...canvas.state, ...shown } }), asOf)
        set({ saveError: null })
        return true
      } catch (error) {
        const conflict = error instanceof StaleRevisionError
        if (!isView) set({ saveError: { message: messageOf(error, '画布保存失败'), conflict } })
        return false
      } finally {
        set({ pendingSaves: get().pendingSaves - 1 })
      }
    })
  }

  function show(graph: Dataflow, stacks: Partial<CanvasSessionState>): Promise<boolean> {
    edits += 1
    set({ graph, ...stacks })
    return save()
  }

  /** The steps with one more; words that are typed on belong to the step that they began. */
  function withStep(step: Step, typing?: symbol): Partial<CanvasSessionState> {
    const { past } = get()
    const last = past.at(-1)
    const isSame = last !== undefined && typing !== undefined && typing === lastTyping
    lastTyping = typing
    const before = isSame ? past.slice(0, -1) : past.slice(1 - undoSteps)
    const joined = isSame ? { before: last.before, after: withChange(last.after, step) } : step
    return { past: [...before, joined], future: [] }
  }

  /** Takes the last step back that still shows, and makes that a step of the other kind. */
  function takeBack(from: 'past' | 'future', to: 'past' | 'future'): void {
    if (!mayEdit()) return
    lastTyping = undefined
    const { graph, [to]: others } = get()
    const steps = [...get()[from]]
    for (let step = steps.pop(); step; step = steps.pop()) {
      const changed = withChange(graph, { before: step.after, after: step.before })
      if (changed === graph) continue
      const after = followInputs(changed)
      show(after, { [from]: steps, [to]: [...others, { before: graph, after }] })
      return
    }
    set({ [from]: steps })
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
    if (saved && mayEdit() && moved) save({ isView: true })
  }

  async function load(canvasId: Id): Promise<void> {
    const { canvas, editable } = await readCanvas(request, canvasId)
    const converted = convertCanvasToDataflow(canvas)
    take(converted, true)
    const { view, selectedId } = converted.state
    set({ canvasId, editable, view, selectedId, past: [], future: [], saveError: null })
    if (converted === canvas || !editable) return
    await send(convertCanvasToDataflow, edits).catch(error => {
      set({ status: messageOf(error, '新版节点布局暂未保存') })
    })
  }

  return {
    state,

    async edit(change, { record = true, typing } = {}) {
      if (!mayEdit()) return false
      const { graph } = get()
      const changed = change(graph)
      if (changed !== graph) {
        const after = followInputs(changed)
        return show(after, record ? withStep({ before: graph, after }, typing) : {})
      }
      const asOf = edits
      await holder.chain
      return storedEdits >= asOf
    },

    editBoard(change, changeGraph = graph => graph) {
      if (!mayEdit()) return Promise.resolve(false)
      boardEdits = [...boardEdits, change]
      set({ board: change(get().board) })
      return show(followInputs(changeGraph(get().graph)), {})
    },

    undo: () => takeBack('past', 'future'),
    redo: () => takeBack('future', 'past'),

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
          if (before !== holder) await before?.chain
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
    retrySave: () => save(),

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
