import { createStore } from 'zustand/vanilla'
import { createCanvas, readCanvas, StaleRevisionError } from '../api/canvases'
import { messageOf } from '../api/request'
import { emptyBoard } from '../model/board/board'
import { convertCanvasToDataflow } from '../model/document/convert'
import { followInputs } from '../model/graph/links'
import { leavesCards, type Step, withChange } from '../model/graph/steps'
import { reuseEqual } from '../model/reuse'
import type { CanvasDocument, Dataflow, Id } from '../model/types'
import { SavedCopy } from './saved-copy'
import type { CanvasSession, CanvasSessionState, EditOptions } from './session'

interface Options {
  request: typeof fetch
  /** Whoever makes the session opens a canvas in it at once: it never stands for a new one. Default false. */
  opening?: boolean
  /** Told when the first edit has created the canvas. */
  onCreated?: (canvasId: Id) => void
}

const undoSteps = 30
const viewRest = 500
const paidCardsStay = '已提交生成的卡片不会随撤销消失，不需要时请选中后删除。'
const undoGoesOn = '再次撤销将退回更早的操作。'
const empty: Dataflow = { nodes: [], links: [] }

/** Stands for a session, and keeps nothing of it alive. */
interface Holder {
  /** Everything that reads or writes the canvas on the server waits for what was asked for before. */
  chain: Promise<unknown>
}

/** Who holds each canvas of this window. */
const holders = new Map<Id, Holder>()

export function createCanvasSession({
  request,
  opening = false,
  onCreated,
}: Options): CanvasSession {
  const state = createStore<CanvasSessionState>(() => ({
    canvasId: null,
    title: '',
    editable: true,
    opening,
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

  const copy = new SavedCopy(request)
  const holder: Holder = { chain: Promise.resolve() }
  let creating: Promise<Id | null> | null = null
  /** The number of local changes, and how many of them the server holds. A save sends all so far. */
  let edits = 0
  let storedEdits = 0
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

  /** Shows what the server holds, unless the user has gone on in the meantime. */
  function showSaved({ revision, title, state }: CanvasDocument, isNewest: boolean): void {
    set({ revision, board: reuseEqual(get().board, copy.board) })
    const { dataflow: graph = empty, background = 'dots' } = state
    if (isNewest) set({ title, graph, background })
  }

  async function store(change: (canvas: CanvasDocument) => CanvasDocument, asOf: number) {
    const stored = await copy.store(change)
    showSaved(stored, edits === asOf)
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
        if (!copy.canvas || get().saveError?.conflict) return false
        const shown = { dataflow, background, view }
        await store(canvas => ({ ...canvas, state: { ...canvas.state, ...shown } }), asOf)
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
  function withStep(step: Step, options: EditOptions): Partial<CanvasSessionState> {
    const { typing, keepsRedo } = options
    const { past, future, status } = get()
    const last = past.at(-1)
    const isSame = last !== undefined && typing !== undefined && typing === lastTyping
    lastTyping = typing
    const before = isSame ? past.slice(0, -1) : past.slice(1 - undoSteps)
    const joined = isSame ? { before: last.before, after: withChange(last.after, step) } : step
    return {
      past: [...before, joined],
      future: keepsRedo ? future : [],
      // Who goes on has read it.
      status: status.startsWith(paidCardsStay) ? '' : status,
    }
  }

  /** The steps with a stop for undo, as what was done before a run may lie far from its card. */
  function withStop(ranId: Id = ''): Partial<CanvasSessionState> {
    const { past, graph } = get()
    const last = past.at(-1)
    if (!ranId || !last || last.ranId) return {}
    const [before, after] = [last.before, last.after].map(({ nodes }) =>
      nodes.find(({ id }) => id === ranId),
    )
    if (before !== after) return {}
    return { past: [...past.slice(1 - undoSteps), { before: graph, after: graph, ranId }] }
  }

  /** Takes the last step back that still shows, and makes that a step of the other kind. Paid cards stay, with a word. */
  function takeBack(from: 'past' | 'future', to: 'past' | 'future'): void {
    if (!mayEdit()) return
    lastTyping = undefined
    const { graph, [to]: others } = get()
    const steps = [...get()[from]]
    let changed = graph
    let leaves = false
    for (let step = steps.at(-1); step; step = steps.at(-1)) {
      const next = withChange(changed, { before: step.after, after: step.before })
      // Once it is told that cards stay, all such steps are passed. Another one may be far out of sight: it waits.
      if (leaves ? next !== changed : changed !== graph) break
      changed = next
      leaves ||= leavesCards(changed, step)
      steps.pop()
    }
    const status = leaves ? paidCardsStay + (steps.length > 0 ? undoGoesOn : '') : ''
    if (changed === graph) {
      set({ [from]: steps, ...(leaves && { status }) })
      return
    }
    const after = followInputs(changed)
    show(after, { [from]: steps, [to]: [...others, { before: graph, after }], status })
  }

  function ensureCanvas(): Promise<Id | null> {
    const { canvasId } = get()
    if (canvasId) return Promise.resolve(canvasId)
    creating ??= inTurn(async () => {
      try {
        copy.canvas = await createCanvas(request)
        const { id, title } = copy.canvas
        holders.set(id, holder)
        set({ canvasId: id, title })
        onCreated?.(id)
        return id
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
    const before = copy.canvas?.state.view
    const moved = before?.x !== view.x || before.y !== view.y || before.scale !== view.scale
    if (copy.canvas && mayEdit() && moved) save({ isView: true })
  }

  async function load(canvasId: Id): Promise<void> {
    const { canvas, editable } = await readCanvas(request, canvasId)
    const converted = convertCanvasToDataflow(canvas)
    copy.canvas = converted
    showSaved(converted, true)
    const { view, selectedId } = converted.state
    set({ canvasId, editable, view, selectedId, past: [], future: [], saveError: null })
    if (converted === canvas || !editable) return
    await store(convertCanvasToDataflow, edits).catch(error => {
      set({ status: messageOf(error, '新版节点布局暂未保存') })
    })
  }

  return {
    state,

    async edit(change, options = {}) {
      if (!mayEdit()) return false
      const { graph } = get()
      const changed = change(graph)
      if (changed !== graph) {
        const after = followInputs(changed)
        const stacks =
          options.record === false
            ? withStop(options.ranId)
            : withStep({ before: graph, after }, options)
        return show(after, stacks)
      }
      const asOf = edits
      await holder.chain
      return storedEdits >= asOf
    },

    editBoard(change, changeGraph = graph => graph) {
      if (!mayEdit()) return Promise.resolve(false)
      copy.changeBoard(change)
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
        if (!canvas || canvas.id !== copy.canvas?.id || get().saveError?.conflict) return
        copy.canvas = { ...canvas, state: reuseEqual(copy.canvas.state, canvas.state) }
        showSaved(copy.canvas, storedEdits === edits)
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
